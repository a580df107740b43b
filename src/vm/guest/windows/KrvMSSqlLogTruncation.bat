@echo off
rem Cuts the logs of all databases of the SQL Servers that run here: KrvMSSqlLogTruncation.bat [FILE]
rem What it does goes to FILE, and how it ended to KRV_VM_SQL_LOG_TRUNC_STAT.
setlocal enabledelayedexpansion
set "log=%~1"
if not defined log set "log=nul"
set "state=All SQL logs truncated successfully"
set "cut=SET NOCOUNT ON; DECLARE @all nvarchar(max) = N''; SELECT @all = @all + N'BACKUP LOG ' + QUOTENAME(name) + N' TO DISK = N''NUL''; ' FROM sys.databases WHERE recovery_model < 3 AND state = 0 AND is_read_only = 0 AND name <> N'model'; EXEC (@all)"
set "instances=HKLM\SOFTWARE\Microsoft\Microsoft SQL Server\Instance Names\SQL"
for /f "tokens=1" %%i in ('reg query "%instances%" 2^>nul ^| find "REG_SZ"') do (
    set "server=.\%%i"
    set "service=MSSQL$%%i"
    if /i "%%i"=="MSSQLSERVER" set "server=."
    if /i "%%i"=="MSSQLSERVER" set "service=MSSQLSERVER"
    sc query "!service!" | find "RUNNING" >nul && (
        sqlcmd -E -b -S "!server!" -Q "!cut!" >>"%log%" 2>&1 || set "state=The logs of %%i could not be truncated"
    )
)
reg add HKCU\Environment /v KRV_VM_SQL_LOG_TRUNC_STAT /d "%state%" /f >nul
