/** Where users reach the vendor. */
export const officialSite = 'www.tovira.example';
export const downloadPageUrl = `https://${officialSite}/download`;
export const supportAddresses = ['support@tovira.example', 'feedback@tovira.example'];
