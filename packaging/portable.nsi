; One file that unpacks itself and runs.
!include "common.nsh"
!include "LogicLib.nsh"
SilentInstall silent

Section
  ; When the computer shuts down, this program is ended before it has removed its files. A runtime in use can't be deleted.
  FindFirst $0 $1 "$TEMP\ns*.tmp"
  ${DoUntil} $1 == ""
    ${If} ${FileExists} "$TEMP\$1\Tovira\runtime.exe"
      Delete "$TEMP\$1\Tovira\runtime.exe"
      ${IfNot} ${FileExists} "$TEMP\$1\Tovira\runtime.exe"
        RMDir /r "$TEMP\$1"
      ${EndIf}
    ${EndIf}
    FindNext $0 $1
  ${Loop}
  FindClose $0

  InitPluginsDir
  SetOutPath "$PLUGINSDIR\Tovira"
  File "${STAGE}\runtime.exe"
  FileOpen $2 "$OUTDIR\runtime.exe" r ; in use from now on
  File /r /x runtime.exe "${STAGE}\*"
  System::Call 'kernel32::SetEnvironmentVariable(t "PORTABLE_EXECUTABLE_FILE", t "$EXEPATH")'
  StrCpy $R9 $OUTDIR
  ExecWait '${START_APP}'
  FileClose $2
  SetOutPath "$TEMP"
SectionEnd
