' Makes the component known to Windows, and unknown again. The DLL lies beside this script.
'     register_app.vbs -register APPLICATION DLL DESCRIPTION
'     register_app.vbs -unregister APPLICATION
Option Explicit
Dim files, folder, library, words, status, log
Set files = CreateObject("Scripting.FileSystemObject")
folder = files.GetParentFolderName(WScript.ScriptFullName)
library = files.BuildPath(folder, "KrvVmwareDpVSS.dll")
Set words = WScript.Arguments
status = 2
If words.Count = 4 Then
    If words(0) = "-register" Then status = Run("regsvr32.exe /s """ & library & """")
ElseIf words.Count = 2 Then
    If words(0) = "-unregister" Then status = Run("regsvr32.exe /s /u """ & library & """")
End If
Set log = files.OpenTextFile(files.BuildPath(folder, "register_app.log"), 8, True)
log.WriteLine Now & " " & status
log.Close
WScript.Quit status

Function Run(command)
    Run = CreateObject("WScript.Shell").Run(command, 0, True)
End Function
