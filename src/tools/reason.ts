/** Of failures that the system tells by a code, a call and a path or two: "EACCES: permission denied, open '/a/b'". */
const systemFailure = /\b(E[A-Z]{3,}): [^,]+, ([a-z]+)(?: '(.*)')?/g;

const words: Record<string, (path: string) => string> = {
	ENOSPC: () => "the disk is full",
	EDQUOT: () => "your disk quota is exceeded",
	EFBIG: () => "the file is too large for this disk",
	EROFS: (path) => `"${path}" is on a read-only disk`,
	EACCES: (path) => `you have no permission for "${path}"`,
	EPERM: (path) => `you have no permission for "${path}"`,
	ENOENT: (path) => `there is no "${path}"`,
	EISDIR: (path) => `"${path}" is a folder`,
	ENOTDIR: (path) => `"${path}" is not a folder`,
	EEXIST: (path) => `there is a "${path}" already`,
	EBUSY: (path) => `another program uses "${path}"`,
	ENAMETOOLONG: () => "the name is too long",
};

/** Those of a played game come from a page of its own, where the classes are others. */
export const isError = (value: unknown): value is Error =>
	value instanceof Error || ["[object Error]", "[object DOMException]"].includes(Object.prototype.toString.call(value));

/** What went wrong, in words. Projects' own code can throw anything. */
export function reasonOf(error: unknown): string {
	const message = isError(error) ? error.message : String(error);
	return message.replace(systemFailure, (text: string, code: string, call: string, found = "") => {
		if (code === "ENOSPC" && call === "watch") {
			return "the system can't watch more files (on Linux, raise fs.inotify.max_user_watches)";
		}
		const describe = Object.hasOwn(words, code) ? words[code]! : undefined;
		const [from, to = from] = found.split("' -> '");
		if (code === "EPERM" && call === "rename" && /^[a-z]:/i.test(from)) {
			// Windows says so of folders that another program watches, as the servers of games do.
			return `another program uses "${from}". End the running game, or close the project and open it again`;
		}
		// Some failures name no file.
		return describe && (found || describe.length === 0) ? describe(code === "ENOENT" ? from : to) : text;
	});
}

/** Nothing there, in contrast to a disk that doesn't answer: what can't be read must never count as empty. */
export const isMissing = (error: unknown): boolean => (error as { code?: string } | null | undefined)?.code === "ENOENT";

/** Handles the error of a read: gives `value` for what is missing, and throws all others. */
export const ifMissing =
	<T>(value: T) =>
	(error: unknown): T => {
		if (isMissing(error)) {
			return value;
		}
		throw error;
	};

/** The user may look, but not write. */
export const isRefused = (error: unknown): boolean => /^(EACCES|EPERM|EROFS)$/.test((error as { code?: string } | null)?.code ?? "");

/** For what the editor only keeps for itself: it does without. */
export function ignoreRefusal(error: unknown): void {
	if (!isRefused(error)) {
		throw error;
	}
}

/** A line of a call stack that lies in a file: those of the editor itself lie on its server. */
const stackLocation = /(?:at |\()((?:\/|[a-z]:[\\/])[^:()]+:\d+):\d+/i;

/** Where in code from outside an error began, such as "/plugins/trees/index.js:12"; nothing when there was none of it. */
export const findCodeLocation = (error: unknown): string | undefined =>
	isError(error) ? stackLocation.exec(error.stack ?? "")?.[1] : undefined;
