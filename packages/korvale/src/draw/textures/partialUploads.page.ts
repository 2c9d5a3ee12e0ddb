import { FreeCamera, type Mesh, MeshBuilder, Scene, StandardMaterial, Vector3 } from "../../index.ts";
import { comparePictures, openTestStage, type TestStage } from "../testStage.page.ts";

/** More than lie side by side in the table of places. */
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

function makeCrowd(): { scene: Scene; boxes: Mesh[] } {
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
	return { scene, boxes };
}

/** Moves some boxes of a crowd that has been drawn. Gives how much the picture changes, and what it lacks of a new crowd's. */
export async function moveSome(moved: number[]): Promise<{ change: number; fault: number }> {
	const [old, fresh] = [makeCrowd(), makeCrowd()];
	const before = await stage.read(old.scene);
	for (const { boxes } of [old, fresh]) {
		for (const index of moved) {
			boxes[index]!.position.y += 0.5;
		}
	}
	const after = await stage.read(old.scene);
	const wanted = await stage.read(fresh.scene);
	for (const { scene } of [old, fresh]) {
		scene.dispose();
	}
	return { change: comparePictures(before, after), fault: comparePictures(after, wanted) };
}
