/** What file systems refuse becomes "_". */
export const toFileName = (name: string): string => name.replace(/[\\/:*?"<>|\p{Cc}]/gu, "_").replace(/^\.+|[. ]+$/g, "_") || "_";
