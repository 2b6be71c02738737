; One file that unpacks itself and runs.
!include "common.nsh"
SilentInstall silent

Section
  InitPluginsDir
  SetOutPath "$PLUGINSDIR\Tovira"
  File /r "${STAGE}\*"
  System::Call 'kernel32::SetEnvironmentVariable(t "PORTABLE_EXECUTABLE_FILE", t "$EXEPATH")'
  StrCpy $R9 $OUTDIR
  ExecWait '${START_APP}'
  SetOutPath "$TEMP"
SectionEnd
