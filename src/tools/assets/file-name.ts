/** Windows keeps these for devices, whatever their extension. */
const reserved = /^(con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i;

/** What file systems refuse becomes "_". */
export const toFileName = (name: string): string =>
	name
		.replace(/[\\/:*?"<>|\p{Cc}]/gu, "_")
		.replace(/^\.+|[. ]+$/g, "_")
		.replace(reserved, "_$&") || "_";

/** One that lies directly in its folder, on every system. With a dot at its beginning nobody would see it again. */
export const isPlainName = (name: string): boolean => !/^\.|[/\\\0]/.test(name);
