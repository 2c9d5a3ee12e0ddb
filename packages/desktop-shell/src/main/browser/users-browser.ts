// macOS takes the application's browser for the user's own, since both are one program: links from other programs, and clicks on the
// browser's icon, come here, where the user's logins are missing.

interface NewPage {
	url: string;
	/** The page that has opened it. */
	openerId?: string;
}

/** Whether the system has opened this page, and not the application. */
export const isForUser = ({ url, openerId }: NewPage, host: string): boolean =>
	process.platform === "darwin" && !openerId && /^(https?:\/\/|chrome:\/\/newtab)/.test(url) && new URL(url).hostname !== host;

/** Opens the page in the same browser with the user's own profile. `program`: that of the application's browser. */
export function toOpenForUser(program: string, { url }: NewPage): [program: string, args: string[]] {
	const [bundle = program] = /^.*?\.app(?=\/)/.exec(program) ?? [];
	return ["/usr/bin/open", ["-na", bundle, ...(url.startsWith("http") ? ["--args", url] : [])]];
}
