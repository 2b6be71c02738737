; uninstall.exe. It is one of the app's files, so that updates renew it too; the program that would write it is not used.
!include "common.nsh"
!include "installedFiles.nsh"
UninstallIcon "${STAGE}\app\resources\app-icon.ico"
UninstPage instfiles
!uninstfinalize '"${NODE}" -e "fs.copyFileSync(process.argv[1], process.argv[2])" "%1" "${STAGE}/uninstall.exe"'

Section
  WriteUninstaller "$TEMP\uninstall.exe"
SectionEnd

Section "Uninstall"
  !insertmacro EndApp
  !insertmacro RemoveInstalledFiles
  RMDir /r "$INSTDIR\update\new"
  RMDir /r "$INSTDIR\update\old"
  RMDir "$INSTDIR\update"
  Delete "$INSTDIR\Tovira.lnk"
  SetOutPath "$TEMP"
  RMDir "$INSTDIR"
  Delete "$SMPROGRAMS\Tovira.lnk"
  DeleteRegKey HKCU "Software\Microsoft\Windows\CurrentVersion\Uninstall\Tovira"
SectionEnd
