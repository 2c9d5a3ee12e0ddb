const isBatchFile = (program: string) => process.platform === "win32" && /\.(cmd|bat)$/i.test(program);

/**
 * One argument as batch files get it. The command interpreter replaces names between "%" even in quotes, and knows no way to
 * escape that sign: here it finds the working folder's name from its beginning to its beginning, which is nothing.
 */
const quote = (argument: string) => `"${argument.replaceAll("%", "%%cd:~,%").replaceAll('"', '""').replace(/\\+$/, "$&$&")}"`;

/** All arguments of the Windows command interpreter to run a batch file. */
export const getBatchCommandLine = (file: string, args: readonly string[]): string =>
	`/d /e:on /v:off /s /c "${[file, ...args].map(quote).join(" ")}"`;

/** How to start a program, including batch files: Windows only runs them by its command interpreter, with a finished line. */
export const toCommand = (program: string, args: string[]): { file: string; args: string[] | string } =>
	isBatchFile(program) ? { file: process.env.COMSPEC || "cmd.exe", args: getBatchCommandLine(program, args) } : { file: program, args };

/** The same for `spawn`. */
export function toSpawn(
	program: string,
	args: string[],
): [program: string, args: string[], options: { windowsVerbatimArguments: boolean }] {
	const command = toCommand(program, args);
	return [command.file, [command.args].flat(), { windowsVerbatimArguments: typeof command.args === "string" }];
}
