!include "common.nsh"
!include "installedFiles.nsh"
!include "FileFunc.nsh"
!include "Win\COM.nsh"
!include "Win\Propkey.nsh"
!define REGISTRY "Software\Microsoft\Windows\CurrentVersion\Uninstall\Tovira"

; With the id by which Windows knows the app.
!macro CreateAppShortcut PATH
  CreateShortcut "${PATH}" "$INSTDIR\Tovira.exe"
  !insertmacro ComHlpr_CreateInProcInstance ${CLSID_ShellLink} ${IID_IPersistFile} r0 ""
  ${If} $0 P<> 0
    ${IPersistFile::Load} $0 '("${PATH}", ${STGM_READWRITE})'
    ${IUnknown::QueryInterface} $0 '("${IID_IPropertyStore}", .r1)'
    System::Call '*(&t32 "com.lensmora.app")p.r2'
    System::Call '*${SYSSTRUCT_PROPERTYKEY}(${PKEY_AppUserModel_ID})p.r3'
    System::Call '*${SYSSTRUCT_PROPVARIANT}(${VT_LPWSTR},, r2)p.r4'
    ${IPropertyStore::SetValue} $1 '($3, $4)'
    ${IPropertyStore::Commit} $1 ""
    ${IPersistFile::Save} $0 '("${PATH}", 1)'
  ${EndIf}
!macroend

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
  !insertmacro CreateAppShortcut "$SMPROGRAMS\Tovira.lnk"
  !insertmacro CreateAppShortcut "$INSTDIR\Tovira.lnk" ; with which the app mends the other
  WriteRegStr HKCU "${REGISTRY}" "DisplayName" "Tovira"
  WriteRegStr HKCU "${REGISTRY}" "DisplayIcon" "$INSTDIR\Tovira.exe"
  WriteRegStr HKCU "${REGISTRY}" "UninstallString" '"$INSTDIR\uninstall.exe"'
SectionEnd
