/**
 * The project file given on the command line: the first argument behind the executable and the application that is
 * not an option.
 */
export function getFilePathArgument(argv?: readonly string[] | null): string | null {
	return argv?.slice(2).find((argument) => !argument.startsWith("--")) ?? null;
}
