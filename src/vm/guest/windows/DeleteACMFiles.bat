@echo off
rem Ends and takes away what a backup has brought here: DeleteACMFiles.bat [VMBACKUP_SAVE_GUEST]
cd /d "%~dp0"
for %%p in (DummyBAProxy ProxyBAClient CheckEnv) do taskkill /IM %%p.exe /T /F
if exist ProxyBAServer.exe ProxyBAServer.exe /UnRegServer
if exist register_app.vbs cscript //nologo register_app.vbs -unregister XR_VSS
taskkill /IM ProxyBAServer.exe /T /F
if not "%~1"=="VMBACKUP_SAVE_GUEST" (
    for %%f in (KrvMSSqlLogTruncation.bat register_app.vbs KrvVmwareDpVSS.dll DummyBAProxy.exe ProxyBAClient.exe ProxyBAServer.exe CheckEnv.exe) do if exist %%f del /f /q %%f
)
reg delete HKCU\Environment /v KRV_VM_SNAP_STATE /f
reg delete HKCU\Environment /v KRV_VM_SQL_LOG_TRUNC_STAT /f
reg delete HKLM\SOFTWARE /v KRV_VM_LOG /f
exit /b 0
