/*
 * Draws four thumbnails through `computeOrGetThumbnail` and counts the cache files written. The
 * shell and the worker are replaced by fakes and time is simulated, so the pause between saves
 * passes at once.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { computeOrGetThumbnail } from "./thumbnails.ts";
import type { ThumbnailWorkerRequest } from "./worker.ts";

/**
 * Hoisted because `vi.mock` moves above ordinary declarations, and its factory uses this array.
 */
const written = vi.hoisted(() => [] as string[]);
vi.mock("desktop-shell/page", async () => ({
	...(await import("../../../tests/support/file-shell.ts")),
	files: {
		stat: async () => ({ modified: 1 }),
		// Saving drops entries whose file is gone, so all four must seem to exist.
		exists: async () => true,
		createFolder: async () => {},
		readJson: async () => ({}),
		write: async (_: string, content: Blob) => void written.push(await content.text()),
	},
}));

vi.stubGlobal(
	"Worker",
	class {
		onmessage?: (event: { data: object }) => void;
		postMessage({ id, absolutePath }: ThumbnailWorkerRequest) {
			// Answers within `postMessage`, which works because the page sets `onmessage` before
			// it posts.
			this.onmessage?.({ data: { id, preview: `picture of ${absolutePath}` } });
		}
		terminate() {}
	},
);

test("the file of all thumbnails isn't written anew for each one that is drawn", async () => {
	vi.useFakeTimers();
	onTestFinished(() => void vi.useRealTimers());
	projectConfiguration.path = "/game/project.kvleditor";
	const editor = { layout: { preview: {}, console } } as unknown as EditorWindow;
	const draw = (name: string) => computeOrGetThumbnail(editor, { type: "mesh", absolutePath: `/game/assets/${name}` });
	expect(await draw("a.glb")).toBe("picture of /game/assets/a.glb");
	await vi.advanceTimersByTimeAsync(100);
	// The first save has no earlier one to keep a distance from, so its delay is 0. Writing still
	// takes several promises after the timer fires.
	await vi.waitFor(() => expect(written).toHaveLength(1));
	for (const name of ["b.glb", "c.glb", "d.glb"]) {
		await draw(name);
		await vi.advanceTimersByTimeAsync(100);
	}
	// The three later drawings share one timer.
	expect(written).toHaveLength(1);
	await vi.advanceTimersByTimeAsync(60_000);
	await vi.waitFor(() => expect(written).toHaveLength(2));
	// Each save holds the whole cache, so "a" is in the second file too.
	const pictures = Object.entries(JSON.parse(written[1]!) as Record<string, { thumbnail: string }>);
	expect(pictures.map(([path, { thumbnail }]) => [path, thumbnail])).toEqual(
		["a", "b", "c", "d"].map((name) => [`assets/${name}.glb`, `picture of /game/assets/${name}.glb`]),
	);
});
