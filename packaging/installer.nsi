!include "common.nsh"
!include "installedFiles.nsh"
!include "FileFunc.nsh"
!define REGISTRY "Software\Microsoft\Windows\CurrentVersion\Uninstall\Tovira"

InstallDir "$LOCALAPPDATA\Programs\Tovira"
InstallDirRegKey HKCU "${REGISTRY}" "UninstallString" ; where it is already
Page directory
Page instfiles

Section
  ; Never among the files of a folder that the user has chosen, unless an older version is there.
  ${GetFileName} "$INSTDIR" $0
  ${If} $0 != "Tovira"
  ${AndIfNot} ${FileExists} "$INSTDIR\Tovira.exe"
    StrCpy $INSTDIR "$INSTDIR\Tovira"
  ${EndIf}

  !insertmacro EndApp
  !insertmacro RemoveInstalledFiles
  SetOutPath "$INSTDIR"
  File /r "${STAGE}\*"
  CreateShortcut "$SMPROGRAMS\Tovira.lnk" "$INSTDIR\Tovira.exe"
  CreateShortcut "$INSTDIR\Tovira.lnk" "$INSTDIR\Tovira.exe" ; with which the app mends the other
  WriteRegStr HKCU "${REGISTRY}" "DisplayName" "Tovira"
  WriteRegStr HKCU "${REGISTRY}" "DisplayIcon" "$INSTDIR\Tovira.exe"
  WriteRegStr HKCU "${REGISTRY}" "UninstallString" '"$INSTDIR\uninstall.exe"'
SectionEnd
