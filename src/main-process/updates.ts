import type { Application } from "./application.ts";

interface Release {
	version: string;
	/** The page where users can read about the release and download it. */
	page: string;
}

function isNewer(version: string, current: string): boolean {
	return version.localeCompare(current, "en", { numeric: true }) > 0;
}

/** Announces a newer release. It is never installed from here: users download it, signed, from its page. */
export async function announceUpdate({ shell, installation }: Application): Promise<void> {
	if (!installation.updateFeed) {
		return;
	}
	const answer = await fetch(installation.updateFeed, { signal: AbortSignal.timeout(10_000) });
	const { version, page } = (await answer.json()) as Release;
	if (!answer.ok || !isNewer(version, shell.options.version)) {
		return;
	}
	const button = await shell.showMessageBox({
		kind: "info",
		title: "Update available",
		message: `Korvale Editor ${version} is available.`,
		buttons: ["Show", "Later"],
	});
	if (button === 0) {
		shell.openUrl(page);
	}
}
