import { cp, mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { FileReading, NullEngine, type PlainRecord, Scene } from "korvale";
import { CancellationToken } from "korvale-editor-cli";
import { loadScene } from "korvale-editor-tools";
import S3rver from "s3rver";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { createScene, openScene, project, scenePath, startWithSceneFolder } from "../../../tests/support/scene-folder.ts";
import { projectConfiguration } from "../../tools/project-configuration.ts";
import { uploadProject } from "../../tools/workers/upload.ts";
import { exportProject } from "../export/export.ts";
import { type PackOptions, packProject } from "./pack.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));
vi.mock("../progress.tsx", () => import("../../../tests/support/progress.ts"));
vi.stubGlobal("requestAnimationFrame", (callback: () => void) => setTimeout(callback));

startWithSceneFolder();
afterEach(() => {
	FileReading.read = null;
	projectConfiguration.path = null;
});

const exported = () => join(project(), "public/scene");
async function readExported(name: string): Promise<PlainRecord> {
	const record = JSON.parse(await readFile(join(exported(), `${name}.korvale`), "utf8"));
	const known = new Set([...record.materials, ...record.multiMaterials].map(({ id }: PlainRecord) => id));
	for (const mesh of record.meshes.filter(({ materialId }: PlainRecord) => !known.has(materialId))) {
		// Colliders name the material of the editor that shows them, which games don't have.
		delete mesh.materialId;
		delete mesh.materialUniqueId;
	}
	return record;
}

/** Two scenes that are the same, one that stays out, and one that is damaged. */
async function openProject() {
	await createScene();
	for (const name of ["second", "draft", "broken"]) {
		await cp(scenePath(), join(project(), `assets/${name}.scene`), { recursive: true });
	}
	await writeFile(join(project(), "assets/draft.scene/attributes.json"), JSON.stringify({ doNotExport: true }));
	await writeFile(join(project(), "assets/broken.scene/meshes/box.json"), "{");
	await writeFile(join(project(), "assets/notes.json"), "[]");
	projectConfiguration.path = join(project(), "project.kvleditor");
	const window = await openScene();
	Object.assign(window.editor.state, { projectPath: projectConfiguration.path, lastOpenedScenePath: scenePath() });
	const pack = (options: Partial<PackOptions> = {}) =>
		packProject(window.editor, project(), {
			optimize: false,
			mergeDecals: false,
			mergeGeometries: false,
			cancellationToken: new CancellationToken(),
			onProgress() {},
			onStepChanged() {},
			...options,
		});
	return { ...window, pack };
}

async function countVertices(name: string): Promise<Record<string, number>> {
	FileReading.read = async (url) => new Uint8Array(await readFile(url)).buffer;
	const scene = new Scene(new NullEngine());
	await loadScene(`${exported()}/`, `${name}.korvale`, scene);
	return Object.fromEntries(scene.meshes.map((mesh) => [mesh.id, mesh.getTotalVertices()]));
}

test("all scenes are packed from their folders as an export of the open scene would be, and a damaged file costs only itself", async () => {
	const { editor, pack } = await openProject();
	const failures = await pack();
	expect(failures[0]).toContain("box.json");
	expect((await readdir(exported())).filter((name) => name.endsWith(".korvale")).sort()).toEqual([
		"broken.korvale",
		"main.korvale",
		"second.korvale",
	]);
	expect(await readdir(join(exported(), "assets"))).toContain("notes.json");

	const packed = await readExported("main");
	await exportProject(editor, { sceneOnly: true, noDialog: true, noProgress: true });
	expect(packed).toEqual(await readExported("main"));
});

test("merged geometries lie in one file and draw the same meshes", async () => {
	const { pack } = await openProject();
	await pack();
	const single = await countVertices("main");
	await pack({ mergeGeometries: true });
	expect(await readdir(join(exported(), "main"))).toEqual(["geometries.korvalebinarymeshdata"]);
	expect(await countVertices("main")).toEqual(single);
});

test("a canceled run ends before the next scene", async () => {
	const { pack } = await openProject();
	const cancellationToken = new CancellationToken();
	await expect(pack({ cancellationToken, onProgress: () => cancellationToken.cancel() })).rejects.toThrow("canceled");
	expect((await readdir(exported())).filter((name) => name.endsWith(".korvale"))).toHaveLength(1);
});

test("the game is uploaded with the credentials of the project, and a refusal says why", async () => {
	const directory = join(project(), "storage");
	const storage = new S3rver({
		port: 0,
		address: "127.0.0.1",
		silent: true,
		directory,
		configureBuckets: [{ name: "games", configs: [] }],
	});
	const { port } = await storage.run();
	onTestFinished(() => storage.close());
	await mkdir(join(exported(), "main"), { recursive: true });
	await writeFile(join(exported(), "main.korvale"), "{}");
	await writeFile(join(exported(), "main/a b.png"), "picture");
	const upload = () => uploadProject({ projectFolder: project() }, readFile, {});
	await expect(upload()).rejects.toThrow("no .env file");

	const write = (key: string) =>
		writeFile(
			join(project(), ".env"),
			`SPACE_REGION=us-east-1\nSPACE_KEY="${key}"\nSPACE_SECRET=S3RVER\nSPACE_END_POINT=http://127.0.0.1:${port}\nSPACE_ROOT_KEY=games/first\n`,
		);
	await write("nobody");
	await expect(upload()).rejects.toThrow(/main.*403 \(InvalidAccessKeyId\)/);
	await write("S3RVER");
	await upload();
	const picture = await fetch(`http://127.0.0.1:${port}/games/first/main/a%20b.png`);
	expect([await picture.text(), picture.headers.get("content-type")]).toEqual(["picture", "image/png"]);
});
