import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

const names = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "microsoft-edge"];

/** The installed browser that tests drive: `KORVALE_CHROMIUM`, or the first known name on the search path. */
export function findChromium(): string {
	const candidates = [process.env.KORVALE_CHROMIUM ?? ""];
	for (const folder of (process.env.PATH ?? "").split(delimiter)) {
		candidates.push(...names.map((name) => join(folder, name)));
	}
	for (const candidate of candidates) {
		try {
			accessSync(candidate, constants.X_OK);
			return candidate;
		} catch {
			// not here; try the next one
		}
	}
	throw new Error("No Chromium found. Install Debian's package chromium, or name one in KORVALE_CHROMIUM.");
}

/** Software drawing, no calls home. */
export const testBrowserFlags = [
	"--disable-quic",
	"--no-first-run",
	"--disable-background-networking",
	"--disable-component-update",
	"--disable-sync",
	"--enable-unsafe-swiftshader",
	"--use-angle=swiftshader",
	"--enable-unsafe-webgpu",
	"--enable-features=Vulkan",
	"--use-webgpu-adapter=swiftshader",
];
