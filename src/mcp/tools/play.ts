import { type Camera, type Node, type PlainRecord, type Scene, Vector3 } from "korvale";
import { pressForGame } from "../../editor/game-keys.ts";
import type { Editor } from "../../editor/main.tsx";
import { installingReason } from "../../project/install/check-dependencies.ts";
import { startProjectDevProcess } from "../../project/run-project.tsx";
import { isGameRunning, isPlaying } from "../../tools/activity.ts";
import { isAbstractMesh, isAnyTransformNode } from "../../tools/guards/nodes.ts";
import { measureBelow } from "../../tools/node/models.ts";
import { reasonOf } from "../../tools/reason.ts";
import { findShownNode, listShown } from "../../tools/scene/contents.ts";
import { getBase64SceneScreenshot, readNextFrame, resizeImage, type ScreenshotSize } from "../../tools/scene/screenshot.ts";
import { listHidden } from "../../tools/scene/view-switches.ts";
import { readBlobAsDataUrl, wait } from "../../tools/tools.ts";
import type { playTools } from "../descriptions/play.ts";
import type { HandlersOf } from "../handler.ts";
import { getKeyDescription, type KeyDescription } from "../keys.ts";
import { resolveNode } from "../objects.ts";
import { getProjectFolder } from "../project.ts";
import { requireTrust } from "../trust.ts";

/** Milliseconds for which a call may watch the game. */
const maxWatch = 30_000;

/** Milliseconds to wait until a panel that is brought to the front has a size. */
const layoutTimeout = 2000;

/** The largest side and area, in pixels, of which every page can make an image. */
const maxSide = 8192;
const maxArea = 2 ** 25;

const getPlayScene = ({ layout }: Editor): Scene | null => {
	const scene = layout.preview.play?.scene;
	return scene && !scene.isDisposed ? scene : null;
};

function getRequiredPlayScene(editor: Editor): Scene {
	const scene = getPlayScene(editor);
	if (!scene) {
		throw new Error(
			isPlaying()
				? "The game is still loading a scene. Try again in a moment."
				: "The scene is not playing: start it with `play_scene` first.",
		);
	}
	return scene;
}

const toList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

const toDuration = (value: unknown, usual: number): number => Math.min(Math.max(typeof value === "number" ? value : usual, 0), maxWatch);

const roundVector = (vector: Vector3): number[] => vector.asArray().map((value) => Math.round(value * 1000) / 1000);

function getCameraSummary(camera: Camera | null | undefined): PlainRecord | null {
	if (!camera) {
		return null;
	}
	const world = camera.computeWorldMatrix(true);
	return {
		name: camera.name,
		className: camera.getClassName(),
		position: roundVector(world.getTranslation()),
		direction: roundVector(camera.getDirection(new Vector3(0, 0, 1))),
	};
}

const getFps = (scene: Scene | null): number => Math.round(scene?.getEngine().getFps() ?? 0);

/** Only lines since then. A game that logs with every frame would otherwise fill the agent's context. */
function getConsoleReport({ layout }: Editor, since: number) {
	const entries = layout.console.getEntriesSince(since).filter(({ message }) => message.trim());
	const getMessages = (wanted: string) => entries.filter(({ level }) => level === wanted).map(({ message }) => message);
	return { errors: getMessages("error"), warnings: getMessages("warn"), logs: getMessages("log").slice(-50) };
}

function checkPlayable({ state, layout }: Editor): void {
	const { playEnabled, playDisabledReason } = layout.preview.state;
	if (!playEnabled) {
		const isInstalling = !playDisabledReason || playDisabledReason === installingReason;
		const reason = isInstalling ? "the dependencies of the project are still being installed. Try again in a moment." : playDisabledReason;
		throw new Error(`The scene can't be played yet: ${reason}`);
	}
	if (!state.lastOpenedScenePath) {
		throw new Error("There is no scene to play: none is open.");
	}
}

function getNodeState(node: Node): PlainRecord {
	const state: PlainRecord = { id: node.id, name: node.name, className: node.getClassName(), isEnabled: node.isEnabled() };
	if (isAbstractMesh(node) || isAnyTransformNode(node)) {
		const velocity = node.physicsBody?.getLinearVelocity();
		state["position"] = roundVector(node.computeWorldMatrix(true).getTranslation());
		state["rotation"] = roundVector(node.rotationQuaternion?.toEulerAngles() ?? node.rotation);
		state["linearVelocity"] = velocity && roundVector(velocity);
	}
	return state;
}

function press(target: HTMLElement, type: "keydown" | "keyup", description: KeyDescription) {
	const shiftKey = type === "keydown" && description.key === "Shift";
	pressForGame(() => target.dispatchEvent(new KeyboardEvent(type, { ...description, shiftKey, bubbles: true, cancelable: true })));
}

/** Behind a maximized panel or another tab, the viewport has no area that could be clicked. */
async function bringForward({ layout }: Editor, viewport: HTMLElement): Promise<void> {
	layout.selectTab("preview");
	for (let waited = 0; viewport.getBoundingClientRect().width === 0 && waited < layoutTimeout; waited += 50) {
		await wait(50);
	}
}

/** Sends what a mouse does to the centre of an element: games listen to events of pointers, of the mouse, or to clicks. */
function createPointer(getTarget: () => HTMLElement, button: 0 | 2) {
	let buttons = 0;
	const send = (type: string, init: PointerEventInit) => {
		const target = getTarget();
		const { left, top, width, height } = target.getBoundingClientRect();
		const point = { clientX: left + width / 2, clientY: top + height / 2 };
		const common = { bubbles: true, cancelable: true, ...point, buttons, ...init };
		target.dispatchEvent(new PointerEvent(type, { pointerId: 1, pointerType: "mouse", isPrimary: true, ...common }));
		target.dispatchEvent(new MouseEvent(type.replace("pointer", "mouse"), common));
		if (type === "pointerup" && button === 0 && isGameRunning()) {
			target.dispatchEvent(new PointerEvent("click", common));
		}
	};
	return {
		down() {
			buttons = button === 2 ? 2 : 1;
			send("pointerdown", { button });
		},
		move: (movementX: number, movementY: number) => send("pointermove", { movementX, movementY }),
		/** Always releases the button, whatever the game has done. */
		up() {
			if (buttons !== 0) {
				buttons = 0;
				send("pointerup", { button });
			}
		},
	};
}

/** Milliseconds. Some textures never load, and some games never draw a frame. */
const preparationTimeout = 10_000;

function getSize(width: unknown, height: unknown): ScreenshotSize | undefined {
	if (!width || !height) {
		return undefined;
	}
	const isSide = (value: unknown): value is number => Number.isInteger(value) && Number(value) > 0 && Number(value) <= maxSide;
	if (!isSide(width) || !isSide(height) || width * height > maxArea) {
		throw new Error(
			`A screenshot of ${width} × ${height} can't be taken: sides are whole numbers up to ${maxSide}, with ${maxArea} pixels at most.`,
		);
	}
	return { width, height };
}

/** Waits until the textures and shaders of new objects are ready. Returns false if lights are missing that would take too long. */
async function prepareForScreenshot(scene: Scene): Promise<boolean> {
	const end = performance.now() + preparationTimeout;
	const engine = scene.getEngine();
	const isLit = () => scene.isDisposed || !engine.renderer?.isHoldingLights?.(scene);
	await Promise.race([scene.whenReadyAsync(), wait(preparationTimeout)]);
	while (!isLit() && performance.now() < end) {
		engine.wake();
		await wait(20);
	}
	return isLit();
}

async function captureGame(scene: Scene, size: ScreenshotSize | undefined): Promise<string | null> {
	const image = await readNextFrame(scene);
	return image && readBlobAsDataUrl(size ? await resizeImage(image, size) : image);
}

/** What the camera frames: the node with everything below it, or the space around a node that has no size. */
function getFramedSphere(node: Node): { center: Vector3; radius: number } {
	const box = isAbstractMesh(node) ? node.getHierarchyBoundingVectors() : measureBelow(node);
	if (box) {
		const { min, max } = box;
		return { center: min.add(max).scale(0.5), radius: Math.max(max.subtract(min).length() / 2, 10) };
	}
	return { center: node.computeWorldMatrix(true).getTranslation(), radius: 100 };
}

/** Nothing moves in a game before its first frame, which can take longer than `duration`. */
async function letRun(editor: Editor, duration: number): Promise<void> {
	let stood = 0;
	for (let elapsed = 0; elapsed < duration && isGameRunning(); ) {
		const step = Math.min(100, duration - elapsed);
		await wait(step);
		if (getPlayScene(editor)?.isUnseen && stood < preparationTimeout) {
			stood += step;
		} else {
			elapsed += step;
		}
	}
}

export const playHandlers: HandlersOf<typeof playTools> = {
	async play_scene(_scene, { durationMs }, { editor }) {
		getProjectFolder("No project is open.");
		await requireTrust();
		checkPlayable(editor);
		const { console, preview } = editor.layout;
		const play = preview.play!; // what can be played has one
		const since = console.nextEntryId;
		if (isPlaying()) {
			play.stop();
			await wait(150);
		}
		try {
			await play.play();
		} catch (error) {
			console.error(`Failed to play the scene: ${reasonOf(error)}`);
		}
		const compiled = !getConsoleReport(editor, since).errors.some((message) => message.includes("Failed to compile play scripts"));
		if (!compiled || !isGameRunning()) {
			// A game that fails to start has already ended.
			return { playing: false, compiled, ...getConsoleReport(editor, since) };
		}
		await letRun(editor, toDuration(durationMs, 2000));
		const scene = getPlayScene(editor);
		return {
			playing: isGameRunning(),
			compiled,
			activeCamera: getCameraSummary(scene?.activeCamera),
			fps: getFps(scene),
			...getConsoleReport(editor, since),
		};
	},

	stop_scene(_scene, _data, { editor }) {
		const wasPlaying = isPlaying();
		if (wasPlaying) {
			editor.layout.preview.play!.stop();
		}
		return { playing: false, wasPlaying };
	},

	async simulate_input(_scene, { keys, durationMs, pointerMovement, click, holdClick }, { editor }) {
		const engine = getRequiredPlayScene(editor).getEngine();
		const { inputElement } = engine;
		if (!inputElement) {
			throw new Error("The canvas of the preview is not available.");
		}
		// When the game ends meanwhile, the editor has to hear of what is released.
		const getTarget = () => engine.inputElement ?? inputElement;
		const names = toList(keys);
		const descriptions = names.map(getKeyDescription);
		const [x = 0, y = 0] = toList(pointerMovement).map(Number);
		const duration = toDuration(durationMs, 500);
		const since = editor.layout.console.nextEntryId;
		const isMoving = x !== 0 || y !== 0;
		const steps = isMoving ? 10 : Math.max(Math.ceil(duration / 100), 1);
		const pointer = createPointer(getTarget, click === "right" ? 2 : 0);
		if (click) {
			await bringForward(editor, getTarget());
		}
		if (click && holdClick) {
			pointer.down();
		}
		for (const description of descriptions) {
			press(getTarget(), "keydown", description);
		}
		for (let step = 0; step < steps && isGameRunning(); step++) {
			if (isMoving) {
				pointer.move(x / steps, y / steps);
			}
			await wait(duration / steps);
		}
		for (const description of descriptions.toReversed()) {
			press(getTarget(), "keyup", description);
		}
		if (click && !holdClick && isGameRunning()) {
			pointer.down();
			await wait(50);
		}
		pointer.up();
		await wait(100);
		const { errors, logs } = getConsoleReport(editor, since);
		return { playing: isGameRunning(), keys: names, durationMs: duration, errors, logs };
	},

	inspect_play_scene(_scene, { nodeIds, nodeNames }, { editor }) {
		const scene = getRequiredPlayScene(editor);
		const describe = (query: unknown, node: Node | null) =>
			node ? getNodeState(node) : { query, error: "Node not found in the playing scene." };
		return {
			activeCamera: getCameraSummary(scene.activeCamera),
			pointerLocked: scene.getEngine().isPointerLocked,
			playingAnimationGroups: listShown(scene, "animationGroups")
				.filter((group) => group.isPlaying)
				.map(({ name }) => name),
			fps: getFps(scene),
			nodes: [
				...toList(nodeIds).map((id) => describe(id, findShownNode(scene, "id", String(id)))),
				...toList(nodeNames).map((name) => describe(name, findShownNode(scene, "name", String(name)))),
			],
		};
	},

	get_console_logs(_scene, { sinceId, levels, limit }, { editor }) {
		const { console } = editor.layout;
		const count = Math.min(Math.max(typeof limit === "number" ? Math.floor(limit) : 100, 1), 1000);
		const wanted = toList(levels);
		const entries = console
			.getEntriesSince(typeof sinceId === "number" ? sinceId : 0)
			.filter(({ level }) => wanted.length === 0 || wanted.includes(level));
		return { entries: entries.slice(-count), nextId: console.nextEntryId };
	},

	async get_screenshot(scene, { width, height }, { editor }) {
		const size = getSize(width, height);
		const playScene = isPlaying() ? getRequiredPlayScene(editor) : null;
		const isWhole = await prepareForScreenshot(playScene ?? scene);
		const screenshot = playScene ? await captureGame(playScene, size) : await getBase64SceneScreenshot(scene, size);
		if (!screenshot) {
			throw new Error("Failed to take a screenshot of the scene.");
		}
		const image = { imageBase64: screenshot.slice(screenshot.indexOf(",") + 1), mimeType: "image/png" };
		const hidden = playScene ? [] : listHidden(scene);
		const messages = [
			!isWhole && "New lights are still missing in this image. Take another one in a moment.",
			hidden.length > 0 && `The user has switched this off in the viewport, so the image lacks it: ${hidden.join(", ")}. Games have it.`,
		].filter(Boolean);
		return messages.length > 0 ? { ...image, message: messages.join(" ") } : image;
	},

	focus_node(scene, { nodeId, nodeName }, { editor }) {
		const { center, radius } = getFramedSphere(resolveNode(scene, nodeId, nodeName));
		const { camera } = editor.layout.preview;
		const distance = radius * 2.5;
		camera?.position.copyFrom(center.add(new Vector3(distance, distance, distance)));
		camera?.setTarget(center);
		return { ok: true };
	},

	async run_project(_scene, _data, { editor }) {
		getProjectFolder("No project is open.");
		await requireTrust();
		await startProjectDevProcess(editor);
		return { started: true };
	},
};
