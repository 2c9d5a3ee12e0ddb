import { FreeCamera, type Mesh, MeshBuilder, PBRMaterial, Scene, StandardMaterial, Vector3 } from "../../index.ts";
import { comparePictures, openTestStage, type TestStage } from "../testEngine.page.ts";

/** More than lie side by side in the table of transforms. */
const count = 600;
const across = 30;

let stage: TestStage;

export async function open(webgpu: boolean): Promise<boolean> {
	const opened = await openTestStage(webgpu, 128, 128);
	if (opened) {
		stage = opened;
	}
	return opened !== null;
}

function makeCrowd(moved: number[] = []): { scene: Scene; boxes: Mesh[] } {
	const scene = new Scene(stage.engine);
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
	const before = await stage.read(old.scene);
	move(old.boxes, moved);
	const after = await stage.read(old.scene);
	const wanted = await stage.read(fresh.scene);
	for (const { scene } of [old, fresh]) {
		scene.dispose();
	}
	return { change: comparePictures(before, after), fault: comparePictures(after, wanted) };
}

/**
 * Moves these boxes frame by frame, while nothing else is drawn. Gives what each frame lacks of a new crowd's, and at the
 * end what a frame lacks of another crowd, which has the same shader.
 */
export async function moveInTurns(turns: number[][]): Promise<number[]> {
	const wanted: Uint8ClampedArray[] = [];
	for (let count = 0; count <= turns.length; count++) {
		const { scene } = makeCrowd(turns.slice(0, count).flat());
		wanted.push(await stage.read(scene));
		scene.dispose();
	}
	const [old, other] = [makeCrowd(), makeCrowd()];
	await stage.read(other.scene);
	for (let count = 0; count < 3; count++) {
		await stage.read(old.scene);
	}
	const faults: number[] = [];
	for (const [index, turn] of turns.entries()) {
		move(old.boxes, turn);
		faults.push(comparePictures(await stage.read(old.scene), wanted[index + 1]!));
	}
	faults.push(comparePictures(await stage.read(other.scene), wanted[0]!));
	for (const { scene } of [old, other]) {
		scene.dispose();
	}
	return faults;
}

/** How many errors WebGL reports when a scene in which one mesh moves makes way for another, with a shader of its own. */
export async function endWhileMoving(): Promise<number> {
	const context = stage.engine.getRenderingCanvas()!.getContext("webgl2")!; // asked on WebGL only
	const former = makeCrowd();
	for (let count = 0; count < 5; count++) {
		move(former.boxes, [7]);
		await stage.read(former.scene);
	}
	former.scene.dispose();
	const next = makeCrowd();
	next.boxes[0]!.material = new PBRMaterial("other", next.scene);
	await stage.read(next.scene);
	next.scene.dispose();
	return context.getError();
}
