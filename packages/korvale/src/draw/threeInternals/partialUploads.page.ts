import { FreeCamera, type Mesh, MeshBuilder, PBRMaterial, Scene, StandardMaterial, Vector3 } from "../../index.ts";
import { compareImages, openTestEngine, type TestEngine } from "../testEngine.page.ts";

/** More than lie side by side in the table of transforms. */
const count = 600;
const across = 30;

let testEngine: TestEngine;

export async function open(webgpu: boolean): Promise<boolean> {
	const opened = await openTestEngine(webgpu, 128, 128);
	if (opened) {
		testEngine = opened;
	}
	return opened !== null;
}

function makeCrowd(moved: number[] = []): { scene: Scene; boxes: Mesh[] } {
	const scene = new Scene(testEngine.engine);
	new FreeCamera("camera", new Vector3(0, 0, -30), scene);
	const material = new StandardMaterial("white", scene);
	material.disableLighting = true;
	material.emissiveColor.set(1, 1, 1);
	const boxes = Array.from({ length: count }, (_, index) => {
		const box = MeshBuilder.CreateBox(`${index}`, { size: 0.5 }, scene);
		box.position.set(((index % across) - across / 2) * 0.8, Math.floor(index / across) - 10, 0);
		box.material = material;
		return box;
	});
	move(boxes, moved);
	return { scene, boxes };
}

function move(boxes: Mesh[], moved: number[]): void {
	for (const index of moved) {
		boxes[index]!.position.y += 0.5;
	}
}

/** Moves some boxes of a crowd that has been drawn. Gives how much the image changes, and what it lacks of a new crowd's. */
export async function moveSome(moved: number[]): Promise<{ change: number; fault: number }> {
	const [old, fresh] = [makeCrowd(), makeCrowd(moved)];
	const before = await testEngine.read(old.scene);
	move(old.boxes, moved);
	const after = await testEngine.read(old.scene);
	const wanted = await testEngine.read(fresh.scene);
	for (const { scene } of [old, fresh]) {
		scene.dispose();
	}
	return { change: compareImages(before, after), fault: compareImages(after, wanted) };
}

/**
 * Moves these boxes frame by frame, while nothing else is drawn. Gives what each frame lacks of a new crowd's, and at the
 * end what a frame lacks of another crowd, which has the same shader.
 */
export async function moveInSteps(steps: number[][]): Promise<number[]> {
	const wanted: Uint8ClampedArray[] = [];
	for (let count = 0; count <= steps.length; count++) {
		const { scene } = makeCrowd(steps.slice(0, count).flat());
		wanted.push(await testEngine.read(scene));
		scene.dispose();
	}
	const [old, other] = [makeCrowd(), makeCrowd()];
	await testEngine.read(other.scene);
	for (let count = 0; count < 3; count++) {
		await testEngine.read(old.scene);
	}
	const faults: number[] = [];
	for (const [index, step] of steps.entries()) {
		move(old.boxes, step);
		faults.push(compareImages(await testEngine.read(old.scene), wanted[index + 1]!));
	}
	faults.push(compareImages(await testEngine.read(other.scene), wanted[0]!));
	for (const { scene } of [old, other]) {
		scene.dispose();
	}
	return faults;
}

/** How many errors WebGL reports when a scene in which one mesh moves makes way for another, with a shader of its own. */
export async function endWhileMoving(): Promise<number> {
	const context = testEngine.engine.getRenderingCanvas()!.getContext("webgl2")!; // asked on WebGL only
	const previous = makeCrowd();
	for (let count = 0; count < 5; count++) {
		move(previous.boxes, [7]);
		await testEngine.read(previous.scene);
	}
	previous.scene.dispose();
	const next = makeCrowd();
	next.boxes[0]!.material = new PBRMaterial("other", next.scene);
	await testEngine.read(next.scene);
	next.scene.dispose();
	return context.getError();
}
