/*
 * Checks how the viewport's textures switch between images and compressed copies, with a fake in
 * place of the compressing programs. The fake records its command lines and writes a small file
 * where the program would, so the real code for paths, the index and renaming runs on a temporary
 * project. Tests steer it through shared variables, which are reset before each test, and read the
 * results from the texture, the console lines and the folder.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Scene, Texture } from "korvale";
import sharp from "sharp";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createSceneEditor, type SceneEditor } from "../../tests/support/scene-editor.ts";
import { compressFileToKtxFormat } from "./compress.ts";
import { checkProjectCachedCompressedTextures } from "./compressed-textures.ts";

vi.mock("desktop-shell/page", () => import("../../tests/support/file-shell.ts"));

const runs: string[][] = [];
let failure: Error | null = null;
let whileCompressing = () => {};
// The factory is lifted above the variables that it uses. That works because they are read only
// when executeAsync is called.
vi.mock("../tools/process.ts", () => ({
	async executeAsync(program: string, args: string[]) {
		// Written under a name of its own first.
		runs.push([program, ...args.map((argument) => argument.replace(/\/\.[\da-f]{8}\./, "/"))]);
		whileCompressing();
		// Both programs get their output path as the last argument. A failure leaves half a file
		// behind, which the caller has to remove.
		await writeFile(args.at(-1)!, failure ? "half" : "whole");
		if (failure) {
			throw failure;
		}
	},
}));

/** Has whatever image it is told to load, at once. */
class LoadedTexture extends Texture {
	shown = "";

	override hasLoadedImage() {
		return true;
	}

	override getLoadedExtension() {
		return /\.\w+$/.exec(this.shown || this.name)![0];
	}

	override reload(url: string) {
		// Name and url stay untouched, so a test can tell what is shown from what the scene would
		// save.
		this.shown = url;
	}
}

/** With a palette, so that its header doesn't say that it is transparent. */
const transparentPng = await sharp({ create: { width: 1, height: 1, channels: 4, background: "transparent" } })
	.png({ palette: true })
	.toBuffer();

let project: string;
let tested: SceneEditor;
let wood: LoadedTexture;

beforeEach(async () => {
	project = await mkdtemp(join(tmpdir(), "korvale-compressed-"));
	await mkdir(join(project, "assets"));
	await writeFile(join(project, "assets/wood.png"), transparentPng);
	// Its metadata can't be read, so it counts as having no transparency.
	await writeFile(join(project, "assets/stone.jpg"), "no picture");
	vi.stubGlobal("localStorage", { getItem: (key: string) => (key === "editor-compressed-textures-cli-path" ? "/tools/pvr" : null) });
	tested = createSceneEditor({
		projectPath: join(project, "project.kvleditor"),
		compressedTextureSoftware: "PVRTexTool",
		compressedTexturesEnabled: true,
		compressedTexturesEnabledInPreview: true,
	});
	const { editor, scene } = tested;
	// The check takes the first format only, so copies end in "-dxt.ktx".
	scene.getEngine().getCaps = () => ({ textureFormats: ["-dxt.ktx", "-etc2.ktx"] }) as never;
	Object.assign(editor.layout.console, {
		progress: async (message: string) => ({ setState: ({ message: end = "" }) => tested.lines.push(`${message} → ${end}`) }),
	});
	wood = new LoadedTexture(null, scene);
	wood.name = wood.url = "assets/wood.png";
	runs.length = 0;
	failure = null;
	whileCompressing = () => {};
});

afterEach(async () => {
	vi.unstubAllGlobals();
	await rm(project, { recursive: true, force: true });
});

const copy = () => join(project, ".kvleditor/textures/assets/wood-dxt.ktx");
const check = () => checkProjectCachedCompressedTextures(tested.editor);

test("the viewport changes to compressed copies, and back when they are not wanted", async () => {
	await check();
	// The image is transparent, hence "-l" and BC3. Without transparency it would be BC1 and no
	// "-l".
	expect(runs).toEqual([
		["/tools/pvr", "-i", join(project, "assets/wood.png"), "-flip", "y", "-pot", "+", "-m", "-dither", "-ics", "lRGB", "-l"].concat([
			"-f",
			"BC3,UBN,lRGB",
			"-o",
			copy(),
		]),
	]);
	expect(tested.lines).toEqual(['Compressing image "wood-dxt.ktx" → Compressed image "wood-dxt.ktx"']);
	expect(wood).toMatchObject({ shown: copy(), name: "assets/wood.png", url: "assets/wood.png" });

	// The noted time still matches and the texture shows a ".ktx" file already, so the program
	// isn't started again.
	await check();
	expect(runs).toHaveLength(1);

	tested.editor.setState({ compressedTexturesEnabledInPreview: false });
	await check();
	expect(wood.shown).toBe(join(project, "assets/wood.png"));
});

test("while copies are switched off, games keep those of earlier exports, but not of pictures that have changed since", async () => {
	const source = join(project, "assets/wood.png");
	const listKept = async () => {
		const exportedAssets: string[] = [];
		await compressFileToKtxFormat(tested.editor, source, { format: "-dxt.ktx", exportedAssets });
		return exportedAssets;
	};
	// With no destination folder given, the copy belongs beside its source.
	const made = join(project, "assets/wood-dxt.ktx");
	tested.editor.setState({ compressedTexturesEnabled: false });
	await writeFile(made, "");
	// Times are in seconds. A copy from 2000 is newer than a source from 1000 and is kept; once
	// the source is from 3000, it is left out.
	await utimes(made, 2000, 2000);
	await utimes(source, 1000, 1000);
	expect(await listKept()).toEqual([made]);
	await utimes(source, 3000, 3000);
	expect(await listKept()).toEqual([]);
});

test("a scene that is opened while copies are made gets its own", async () => {
	const { editor, scene } = tested;
	const next = new Scene(scene.getEngine());
	const planks = new LoadedTexture(null, next);
	planks.name = "assets/wood.png";
	// Runs in the middle of the first check. The nested call returns at once because a check is
	// running; the running one then notices the other scene and goes round again. The old texture
	// is disposed by then and must not be reloaded.
	whileCompressing = () => {
		scene.dispose();
		Object.assign(editor.layout.preview, { scene: next });
		void check();
	};
	await check();
	expect(planks.shown).toBe(copy());
	expect(wood.shown).toBe("");
});

test("a picture that has changed is compressed again", async () => {
	await check();
	// A minute ahead certainly differs from the noted time, which forces a new copy.
	await utimes(join(project, "assets/wood.png"), new Date(), new Date(Date.now() + 60_000));
	await check();
	expect(runs).toHaveLength(2);
});

test("a copy that could not be made is tried again", async () => {
	failure = new Error("disk full");
	await check();
	expect(tested.lines).toEqual(['Compressing image "wood-dxt.ktx" → Failed to compress image "wood-dxt.ktx": disk full']);
	expect(wood.shown).toBe("");
	// Neither half a file nor a finished copy may remain. The index has no entry either, so the
	// next check tries again.
	expect(await readdir(join(project, ".kvleditor/textures/assets"))).toEqual([]);

	failure = null;
	await check();
	expect(wood.shown).toBe(copy());
});

test("the Khronos software makes one copy for all cards", async () => {
	tested.editor.setState({ compressedTextureSoftware: "Khronos KTX-Software" });
	wood.name = "assets/stone.jpg";
	await check();
	const output = join(project, ".kvleditor/textures/assets/stone.ktx2");
	// This program is called by its plain name; the stored tool path isn't used.
	expect(runs[0]!.slice(0, 2)).toEqual(["ktx", "create"]);
	expect(runs[0]!.slice(-4)).toEqual(["--format", "R8G8B8_SRGB", join(project, "assets/stone.jpg"), output]);
	expect(wood.shown).toBe(output);
	expect(Object.keys(JSON.parse(await readFile(join(project, ".kvleditor/.textures-cache.json"), "utf8")))).toEqual(["assets/stone.jpg"]);
});

// The first two would lead out of the project folder when a copy's path is built from the name;
// the third isn't compressible.
test.each([
	["outside the project", "../wood.png"],
	["absolute", "/wood.png"],
	["of another kind", "assets/sky.env"],
])("a name that is %s is left alone", async (_, name) => {
	wood.name = name;
	await check();
	expect(runs).toEqual([]);
});

test("one missing picture doesn't keep the others from being compressed", async () => {
	const gone = new LoadedTexture(null, tested.scene);
	gone.name = "assets/gone.png";
	// Puts the missing picture first, so its error comes before the turn of the good one.
	tested.scene.textures.reverse();
	await check();
	expect(tested.lines.slice(0, 2)).toEqual([
		'warn: Failed to compress texture "assets/gone.png":',
		`error: ${join(project, "assets/gone.png")} does not exist.`,
	]);
	expect(wood.shown).toBe(copy());
});
