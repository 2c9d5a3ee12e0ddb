import { mkdirSync, writeFileSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { clean } from "../../tests/support/file-shell.ts";
import { onConsoleLineObservable } from "../tools/console-lines.ts";
import { findScenes } from "./find-scenes.ts";
import { listFiles, mayBeUnread } from "./list-files.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

const project = await mkdtemp(join(tmpdir(), "list-"));
afterAll(() => clean(project));

test("a folder whose name no program can open hides only itself, is named once, and what lies there doesn't count as gone", async () => {
	mkdirSync(join(project, "assets/main.scene"), { recursive: true });
	writeFileSync(join(project, "assets/main.scene/config.json"), "{}");
	mkdirSync(Buffer.from(`${project}/assets/Holzt\xfcr`, "latin1"));
	const lines: string[] = [];
	onConsoleLineObservable.add(({ text }) => lines.push(text));

	expect(await findScenes(project)).toEqual({ scenes: [join(project, "assets/main.scene")], leftOut: [] });
	expect((await listFiles(join(project, "assets"))).size).toBe(1);
	expect(lines).toEqual([expect.stringContaining("Holzt")]);
	expect(["assets/Holzt\ufffdr/door.scene", "assets", "assets/main.scene"].map((name) => mayBeUnread(join(project, name)))).toEqual([
		true,
		true,
		false,
	]);
	expect((await listFiles(join(project, "missing"))).size).toBe(0);
});
