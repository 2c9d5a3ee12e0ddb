/** Browsers start the application with an address of its own, in which a web page can write anything. */
export const isSchemeUrl = (argument: string): boolean => argument.toLowerCase().startsWith("korvale-editor:");

/**
 * The project file given on the command line: the first argument behind the executable and the application that is
 * neither an option nor an address.
 */
export function getFilePathArgument(argv?: readonly string[] | null): string | null {
	return argv?.slice(2).find((argument) => !argument.startsWith("--") && !isSchemeUrl(argument)) ?? null;
}
