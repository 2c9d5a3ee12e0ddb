/*
 * Plays one cinematic in the editor's session, in an exported scene and in a packed project, and
 * expects the same values at a few chosen frames. The session gives the reference, and playGame
 * then loads the scene folder of the project and renders it frame by frame. The steps are joined
 * by files on disk, so the scene has to be saved before it is opened again, and the cinematic has
 * to be written before the export.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { FileReading, NullEngine, onProblemObservable, type PlainRecord, Scene, SoundState } from "korvale";
import { type Cinematic, generateCinematicAnimationGroup, getPlacedSound, loadScene, visibleAsAsset } from "korvale-editor-tools";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { harbour, prepareForCinematic, readAnimated } from "../../../../tests/support/cinematic.ts";
import { createScene, openScene, project, scenePath, startWithSceneFolder } from "../../../../tests/support/scene-folder.ts";
import type { SoundNode } from "../../../kinds/sound/sound-node.ts";
import { exportProject } from "../../../project/export/export.ts";
import { packProject } from "../../../project/pack/pack.ts";
import { saveScene } from "../../../project/save/scene.ts";
import { listen } from "../../../tools/listen.ts";
import { projectConfiguration } from "../../../tools/project-configuration.ts";
import type { Editor } from "../../main.tsx";
import { CinematicSession } from "./session.ts";

vi.mock("desktop-shell/page", () => import("../../../../tests/support/file-shell.ts"));
vi.mock("../../../project/progress.tsx", () => import("../../../../tests/support/progress.ts"));
vi.stubGlobal("requestAnimationFrame", (callback: () => void) => setTimeout(callback));

startWithSceneFolder();
// The reader and the project path belong to shared modules, so they would carry over into a later
// test.
afterEach(() => {
	FileReading.read = null;
	projectConfiguration.path = null;
	vi.restoreAllMocks();
});

/**
 * Both sides are sampled here; 299 is the last of the 300 frames that playGame renders.
 */
const frames = [0, 60, 150, 260, 299];

/** Plays the cinematic as the game of these files does: a script of the scene names it. */
async function playGame() {
	const heard: string[] = [];
	class Film {
		film: Cinematic = null!;
		constructor(private readonly scene: Scene) {}
		onStart() {
			const group = generateCinematicAnimationGroup(this.film, this.scene);
			group.onEventObservable.add((name) => heard.push(name));
			group.play();
		}
	}
	// The decorator is called as a plain function on the prototype. The name "film" is also the
	// key under which the scene's metadata gives the script its value.
	visibleAsAsset("cinematic")(Film.prototype, "film");
	const scene = new Scene(new NullEngine());
	// Pictures are taken by the count of renders, so each render has to advance the animations by
	// the same step, however long it really takes.
	scene.useConstantAnimationDeltaTime = true;
	await loadScene(`${project()}/public/scene/`, "main.korvale", scene, { "film.ts": { default: Film } });
	const sound = getPlacedSound(scene.getNodeById("wind")!)!;
	const pictures: PlainRecord = {};
	for (let frame = 0; frame < 300; frame++) {
		scene.render();
		if (frames.includes(frame)) {
			pictures[frame] = { ...readAnimated(scene), volume: Math.round(sound.volume * 1000) };
		}
	}
	expect([heard, sound.state]).toEqual([["my-event"], SoundState.Started]);
	expect(scene.getMeshById("sphere")!.position.z).toBeGreaterThan(100); // pushed
	scene.dispose();
	return pictures;
}

test("a cinematic is the same in the editor, in an exported scene and in a packed project, which do without what games don't have", async () => {
	const first = await createScene();
	prepareForCinematic(first.editor);
	projectConfiguration.path = join(project(), "project.kvleditor");
	// A Node buffer may be a view into a larger pool. The copy makes sure that its buffer holds
	// the bytes of this file and nothing else.
	FileReading.read = async (url) => new Uint8Array(await readFile(url)).buffer;
	await mkdir(join(project(), "src"));
	// An empty script is enough, since playGame hands its own class to the loader under "film.ts".
	await writeFile(join(project(), "src/film.ts"), "");
	await writeFile(join(project(), "assets/tone.wav"), "a tone");
	await (first.scene.getNodeById("wind") as SoundNode).setSoundAbsolutePath(join(project(), "assets/tone.wav"));
	const values = { film: { type: "asset", value: "assets/harbour.cinematic" } };
	first.scene.metadata!.scripts = [{ key: "film.ts", enabled: true, values }];
	expect(await saveScene(first.editor, project(), scenePath())).toBe(true);

	const { editor, scene } = await openScene();
	Object.assign(editor.state, { projectPath: projectConfiguration.path, lastOpenedScenePath: scenePath() });
	scene.activeCamera = scene.getCameraById("camera-1");
	const { id } = editor.layout.preview.camera!;
	// This track animates the camera of the editor's preview, which games don't have. It is put
	// first, so the problem below speaks of track 1.
	const ofEditor = { node: id, propertyPath: "position.x", keyFrameAnimations: [{ type: "key", frame: 0, value: 7 }] };
	const push = { type: "apply-impulse", radius: 0, mesh: "sphere", force: [0, 0, 2000], contactPoint: [0, 0, 0] };
	const pushing = { keyFrameEvents: [{ type: "event", frame: 30, data: push }] };
	const record = { ...harbour, tracks: [ofEditor, ...harbour.tracks, pushing] };
	await writeFile(join(project(), "assets/harbour.cinematic"), JSON.stringify(record));

	const session = new CinematicSession(editor as unknown as Editor);
	session.take(structuredClone(record));
	const wind = scene.getNodeById("wind") as SoundNode;
	const edited = Object.fromEntries(
		frames.map((frame) => {
			session.setCurrentTime(frame);
			return [frame, { ...readAnimated(scene), volume: Math.round(wind.volume * 1000) }];
		}),
	);
	session.close();

	const lines: string[] = [];
	onTestFinished(listen(onProblemObservable, ({ text }) => void lines.push(text)));
	expect(await exportProject(editor, { noDialog: true, noProgress: true })).toBe(true);
	expect(await playGame()).toEqual(edited);
	// One line is expected, for the editor's camera; the tracks of the harbour and the push must
	// not be reported.
	expect(lines.filter((text) => text.includes("cinematic"))).toEqual([
		`The cinematic "assets/harbour.cinematic" is incomplete in this game. Track 1: The target of "position.x" isn't in the scene.`,
	]);
	expect(await packProject(editor, project(), {})).toEqual([]);
	// Reads the same folder as before, now after the pack.
	expect(await playGame()).toEqual(edited);
});
