// A scene of boxes with two cinematics, for benches of their editor.
import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { importTypescript } from "../../scripts/run-typescript.mjs";
import { openEditor } from "./open-editor.mjs";
import { takeEditor } from "./take-editor.mjs";

const parts = ["position", "rotation", "scaling"].flatMap((name) => ["x", "y", "z"].map((axis) => `${name}.${axis}`));
const keysOfTrack = 51;

/** Tracks of 51 keys each, up to the last frame of the video, spread over the first objects of the scene. */
const makeFilm = (ids, tracks) => ({
	name: "Film",
	framesPerSecond: 60,
	outputFramesPerSecond: 60,
	tracks: Array.from({ length: tracks }, (_, track) => ({
		node: ids[track % ids.length],
		propertyPath: parts[Math.floor(track / ids.length) % parts.length],
		keyFrameAnimations: Array.from({ length: keysOfTrack }, (_, key) => ({
			type: "key",
			frame: key * 6,
			value: 1 + (key % 2),
			inTangent: 0,
			outTangent: 0,
		})),
	})),
});

/** The editor on a scene of so many boxes, with the cinematics "5" and "200", named after their tracks. */
export async function openScene(build, folder, count) {
	const { makeLargeScene } = await importTypescript("tests/support/make-large-scene.ts");
	await makeLargeScene(join(folder, "project"), count);
	const programs = join(folder, "programs");
	mkdirSync(programs);
	// The dialog that asks for the path of a video.
	writeFileSync(join(programs, "zenity"), `#!/bin/sh\necho "${folder}/film.mp4"\n`);
	chmodSync(join(programs, "zenity"), 0o755);
	const editor = await openEditor(build, folder, { PATH: `${programs}:${process.env.PATH}`, XDG_CURRENT_DESKTOP: "" });
	const { page } = editor;
	await page.getByRole("button", { name: "Not now" }).click({ timeout: 120_000 });
	await page.getByText("Scene loaded and editor is ready.").waitFor({ state: "attached", timeout: 120_000 });
	await takeEditor(page);
	const ids = await page.evaluate(() => window.benchEditor.layout.preview.scene.meshes.slice(0, 10).map(({ id }) => id));
	for (const tracks of [5, 200]) {
		writeFileSync(join(folder, `project/assets/${tracks}.cinematic`), JSON.stringify(makeFilm(ids, tracks)));
	}
	await page.locator(".flexlayout__tab_button").filter({ hasText: "Assets Browser" }).click();
	await page.getByTestId("assets-browser").getByRole("option", { name: "assets", exact: true }).dblclick();
	return editor;
}

export const tabOf = (page) => page.getByTestId("cinematic").filter({ visible: true });

export async function openCinematic(page, tracks) {
	for (const button of await page.locator(".flexlayout__tab_button").filter({ hasText: "Cinematic Editor" }).all()) {
		await button.getByTitle("Close").click();
	}
	await page.locator(".flexlayout__tab_button").filter({ hasText: "Assets Browser" }).click();
	await page
		.getByTestId("assets-browser")
		.getByRole("option", { name: `${tracks}.cinematic`, exact: true })
		.dblclick();
	await tabOf(page).getByRole("row").first().waitFor();
	await setTimeout(1500);
}

/** Seconds that the main thread works meanwhile, until all is done. */
export async function measureWork(session, run) {
	const read = async () => (await session.send("Performance.getMetrics")).metrics.find(({ name }) => name === "TaskDuration").value;
	const before = await read();
	await run();
	return (await read()) - before;
}
