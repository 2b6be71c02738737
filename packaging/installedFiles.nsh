; How the installer and the uninstaller treat the version that is there.
!include "LogicLib.nsh"

LangString appRuns ${LANG_SIMPCHINESE} "Tovira正在运行。请保存工作并退出Tovira，然后点击“重试”。"
LangString appRuns ${LANG_TRADCHINESE} "Tovira正在執行。請儲存工作並結束Tovira，然後按一下「重試」。"
LangString appRuns ${LANG_ENGLISH} "Tovira is running. Please save your work and close it, then click Retry."

; Windows lets nobody write to a program that runs.
!macro FindBusy PROGRAM
  ${If} ${FileExists} "$INSTDIR\${PROGRAM}"
    ClearErrors
    FileOpen $0 "$INSTDIR\${PROGRAM}" a
    ${If} ${Errors}
      StrCpy $1 "busy"
    ${Else}
      FileClose $0
    ${EndIf}
  ${EndIf}
!macroend

; Asks the app to end, which asks its user what is to be kept; then asks the user.
!macro EndApp
  ${Do}
    ${For} $2 1 20
      StrCpy $1 ""
      !insertmacro FindBusy "runtime.exe"
      !insertmacro FindBusy "Tovira.exe" ; was the runtime of older versions
      ${If} $1 == ""
        ${Break}
      ${EndIf}
      ${If} $2 = 1
      ${AndIf} ${FileExists} "$INSTDIR\runtime.exe"
        ExecWait '"$INSTDIR\runtime.exe" "$INSTDIR\app\main\start.js" --end'
      ${EndIf}
      Sleep 200
    ${Next}
    ${If} $1 == ""
      ${Break}
    ${EndIf}
    ${If} ${Cmd} `MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "$(appRuns)" /SD IDCANCEL IDCANCEL`
      SetErrorLevel 1
      Quit
    ${EndIf}
  ${Loop}
!macroend

; Only what a version has brought goes, and then the folders that are empty.
!macro RemoveInstalledFiles
  ClearErrors
  FileOpen $0 "$INSTDIR\installed-files.txt" r
  ${IfNot} ${Errors}
    ${Do}
      FileReadUTF16LE $0 $1
      ${If} $1 == ""
        ${Break}
      ${EndIf}
      StrCpy $1 $1 -1
      Delete "$INSTDIR\$1"
      RMDir "$INSTDIR\$1"
    ${Loop}
    FileClose $0
    Delete "$INSTDIR\installed-files.txt"
  ${ElseIf} ${FileExists} "$INSTDIR\app\main\start.js" ; a version that kept no list
    RMDir /r "$INSTDIR\app\main"
    RMDir /r "$INSTDIR\app\renderer"
    RMDir /r "$INSTDIR\app\resources"
    RMDir /r "$INSTDIR\app\node_modules"
  ${EndIf}
!macroend
