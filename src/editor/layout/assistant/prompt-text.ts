import { paths } from "desktop-shell/page";

/** Paths as an agent's prompt takes them: relative in the project, quoted where they need it. */
export function toPromptText(dropped: readonly string[], projectPath: string): string {
	const root = `${paths.dirname(projectPath)}/`;
	return dropped
		.map((path) => path.replaceAll("\\", "/").replace(/\p{Cc}/gu, ""))
		.map((path) => (path.startsWith(root) ? path.slice(root.length) : path))
		.map((path) => (/[\s"]/.test(path) ? `"${path.replaceAll('"', '\\"')}"` : path))
		.filter(Boolean)
		.join(" ");
}
