@echo off
rem Takes away what an earlier scan has left here. The mark stays: it is that of who calls this.
del /f /q "%~dp0CheckEnv.exe" 2>nul
del /f /q "%~dp0CheckEnv_vm_*.txt" 2>nul
exit /b 0
