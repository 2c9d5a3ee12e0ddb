/*
 * Checks what happens to a finished video when its destination can't be written. The dialogs are
 * replaced: `answers` holds the labels of the buttons to press, in order, and the path that the
 * file dialog returns.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ReactElement } from "react";
import { expect, onTestFinished, test, vi } from "vitest";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));
/**
 * Hoisted, because `vi.mock` moves its factories above the other code of the module.
 */
const answers = vi.hoisted(() => ({ path: "", buttons: [] as string[] }));
vi.mock("../../../../tools/dialog.ts", () => ({ saveSingleFileDialog: () => answers.path }));
vi.mock("../../../../ui/show-dialog.tsx", () => ({
	openLayer(
		render: (handle: { close(): void }) => { footer: ReactElement<{ children: ReactElement<{ children: string; onClick(): void }>[] }> },
	) {
		// Takes one label for each dialog and presses that button at once, so labels that are left
		// over show that fewer dialogs were opened than expected.
		const pressed = answers.buttons.shift();
		const { footer } = render({ close() {} });
		footer.props.children.find(({ props }) => props.children === pressed)!.props.onClick();
	},
}));

const { putInPlace } = await import("./put-in-place.tsx");

test("a finished video that can't replace the former one stays until the user has found a place for it, or discards it", async () => {
	const folder = mkdtempSync(join(tmpdir(), "video-"));
	onTestFinished(() => rmSync(folder, { recursive: true }));
	const [video, defaultPath] = [join(folder, "new.mp4"), join(folder, "film.mp4")];
	writeFileSync(video, "film");
	mkdirSync(join(defaultPath, "locked"), { recursive: true }); // can't be replaced

	// The second attempt fails like the first and asks again. Discarding only returns null; the
	// video itself stays, and is used again below.
	answers.buttons = ["Try again", "Discard"];
	expect(await putInPlace(video, { defaultPath })).toBeNull();
	expect([answers.buttons, existsSync(video)]).toEqual([[], true]);

	answers.path = join(folder, "second.mp4");
	answers.buttons = ["Save as..."];
	expect(await putInPlace(video, { defaultPath })).toBe(answers.path);
	expect(readFileSync(answers.path, "utf8")).toBe("film");
});
