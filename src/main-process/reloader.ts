import { existsSync, watchFile } from "node:fs";
import { join } from "node:path";
import type { Application } from "./application.ts";

/** Tells `npm run dev` to restart the main process. */
const restartCode = 75;

/** With `DEBUG` set, the application loads new builds while it runs. */
export function startDevelopmentReloader({ shell }: Application, buildFolder: string): void {
	const onBuild = (part: string, action: () => void) => {
		const stamp = join(buildFolder, `${part}.digest`);
		// The build removes the stamp when it starts, and writes it again when it has succeeded.
		watchFile(stamp, { persistent: false, interval: 300 }, () => existsSync(stamp) && action());
	};
	onBuild("pages", () => {
		for (const window of shell.windows()) {
			window.reload().catch(console.error);
		}
	});
	if (process.env.KORVALE_DEVELOPMENT) {
		onBuild("main", async () => {
			await shell.quit();
			process.exit(restartCode);
		});
	}
}
