// A decal on a wall, whose material is edited afterwards: from then on the wall is drawn last.

import { FreeCamera, MeshBuilder, RawTexture, Scene, StandardMaterial, Vector3 } from "../../index.ts";
import { openTestEngine, type TestEngine } from "../testEngine.page.ts";

const [width, height] = [64, 64];
let testEngine: TestEngine;

export async function open(webgpu: boolean): Promise<boolean> {
	const opened = await openTestEngine(webgpu, width, height);
	// Without a new engine the previous one stays in place, and the caller gets false.
	testEngine = opened ?? testEngine;
	return opened !== null;
}

/** How many pixels show the decal at first, with the edited wall, and behind a board that stands 2 cm before it. */
export async function editWall(angle: number, useLogarithmicDepth: boolean): Promise<{ first: number; edited: number; covered: number }> {
	const scene = new Scene(testEngine.engine);
	scene.clearColor.set(0, 0, 0, 1);
	const makeMaterial = (red: number, blue: number) => {
		const material = new StandardMaterial("paint", scene);
		material.disableLighting = true;
		// Without lighting and with black diffuse, only the emissive colour shows: pure red for
		// the decal, pure blue for the walls.
		material.diffuseColor.set(0, 0, 0);
		material.emissiveColor.set(red, 0, blue);
		material.useLogarithmicDepth = useLogarithmicDepth;
		return material;
	};
	const wall = MeshBuilder.CreateBox("wall", { width: 700, height: 300, depth: 10 }, scene);
	wall.position.set(1234, 150, 567);
	// The box is 10 deep, so -5 puts this point on its front face, at z = 562, which looks along
	// the decal's normal.
	const position = wall.position.add(new Vector3(33, 17, -5));
	const size = new Vector3(60, 60, 100);
	const decal = MeshBuilder.CreateDecal("decal", wall, { localMode: true, size, position, normal: new Vector3(0, 0, -1) });
	const plain = makeMaterial(0, 1);
	wall.material = plain;
	decal.material = Object.assign(makeMaterial(1, 0), { zOffset: -3 });
	// Always 200 away from the decal: angle 0 is straight before the wall, 1.2 is about 186 to the
	// side and 72 in front.
	const camera = new FreeCamera("camera", position.add(new Vector3(Math.sin(angle), 0, -Math.cos(angle)).scale(200)), scene);
	camera.setTarget(position);
	// Every fourth value is a pixel's red, which neither the blue wall nor the black background
	// has.
	const count = async () => (await testEngine.read(scene)).filter((value, index) => index % 4 === 0 && value > 128).length;
	const first = await count();
	// The texel is blue like the wall, so the edit adds no red to the count.
	plain.emissiveTexture = new RawTexture(new Uint8Array([0, 0, 255, 255]), 1, 1, scene);
	const edited = await count();
	const board = MeshBuilder.CreateBox("board", { width: 100, height: 100, depth: 1 }, scene);
	board.position.copyFrom(position);
	// With a depth of 1, the board reaches from 2 to 3 before the wall, and its 100 by 100 cover
	// the decal's 60 by 60.
	board.position.z -= 2.5;
	board.material = plain;
	const covered = await count();
	scene.dispose();
	return { first, edited, covered };
}
