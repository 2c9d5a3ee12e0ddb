/** Windows reserves these names for devices, whatever their extension. */
const reserved = /^(con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i;

/** What file systems refuse becomes "_". */
export const toFileName = (name: string): string =>
	name
		.replace(/[\\/:*?"<>|\p{Cc}]/gu, "_")
		.replace(/^\.+|[. ]+$/g, "_")
		.replace(reserved, "_$&") || "_";

/** The same for each name in a relative path. Steps such as ".." stay, for those who check where it leads. */
export const toFilePath = (path: string): string =>
	path
		.split("/")
		.map((name) => (/^\.{0,2}$/.test(name) ? name : toFileName(name)))
		.join("/");

/** The name of a file directly in its folder, valid on every system: colleagues may have another. A leading dot would hide the file. */
export const isPlainName = (name: string): boolean => toFileName(name) === name;
