/*
 * Writes a project with two scenes, each built in an editor of its own and saved, and then the
 * assets that lie beside them. Materials are made anew wherever they are needed, and the fixed ids
 * in `colours` make those of one name match across the scenes and the material files. The GUI is
 * tied to the house by a small file in that scene's folder, which refers to it by path.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import {
	Animation,
	AnimationGroup,
	Color3,
	DirectionalLight,
	type Mesh,
	MeshBuilder,
	PointLight,
	type Scene,
	ShadowGenerator,
	Sprite,
	StandardMaterial,
	TransformNode,
	Vector3,
} from "korvale";
import { AdvancedDynamicTexture, Text } from "korvale-gui";
import { SpriteManagerNode } from "../../src/kinds/sprites/sprite-manager-node.ts";
import { toMaterialText } from "../../src/project/material-files.ts";
import { saveScene } from "../../src/project/save/scene.ts";
import { giveNewIds } from "../../src/tools/new-ids.ts";
import { images } from "./file-shell.ts";
import { createSceneEditor } from "./scene-editor.ts";

function createBox(scene: Scene, name: string, x: number): Mesh {
	const box = giveNewIds(MeshBuilder.CreateBox(name, { size: 100 }, scene));
	// The geometry has an id apart from its mesh, so it needs a new one too.
	giveNewIds(box.geometry!);
	box.position.set(x, 50, 0);
	box.metadata = { type: "Box", width: 100, depth: 100, height: 100, sideOrientation: 0 };
	return box;
}

/**
 * The unique id and the diffuse colour for each name. The ids are fixed so that brick is 4711 in
 * the house, in the street and in its file.
 */
const colours = { brick: [4711, new Color3(1, 0, 0)], poster: [4712, new Color3(0, 0, 1)] } as const;

/** Each has a file in the project. */
function createMaterial(scene: Scene, name: keyof typeof colours): StandardMaterial {
	const [uniqueId, diffuseColor] = colours[name];
	// Overwrites the ids that the new material got on construction.
	return Object.assign(new StandardMaterial(name, scene), { id: name, uniqueId, diffuseColor });
}

function buildHouse(scene: Scene): void {
	const [wall, door] = [createBox(scene, "Wall", 0), createBox(scene, "Door", 120)];
	wall.material = createMaterial(scene, "brick");
	// The keys run from frame 0 to 60 at 60 frames a second, so the door turns by 1 radian in one
	// second.
	const turn = new Animation("turn", "rotation.y", 60, Animation.ANIMATIONTYPE_FLOAT);
	turn.setKeys([
		{ frame: 0, value: 0 },
		{ frame: 60, value: 1 },
	]);
	giveNewIds(new AnimationGroup("Open", scene)).addTargetedAnimation(turn, door);
	const lamp = giveNewIds(new PointLight("Lamp", new Vector3(0, 300, 0), scene));
	new ShadowGenerator(256, lamp).addShadowCaster(wall).addShadowCaster(door);
	const birds = new SpriteManagerNode("Birds", scene);
	birds.buildFromImageAbsolutePath("assets/birds.png");
	const crow = new Sprite("Crow", birds.spriteManager!);
	crow.position.set(0, 150, 0);
	crow.size = 40;
}

function buildStreet(scene: Scene): void {
	const shed = createBox(scene, "Shed", 0);
	shed.material = createMaterial(scene, "brick");
	// Gets no material, unlike the shed.
	createBox(scene, "Kiosk", 150);
	giveNewIds(new TransformNode("Flag", scene)).position.y = 250;
	const sun = giveNewIds(new DirectionalLight("Sun", new Vector3(-1, -2, 1), scene));
	new ShadowGenerator(256, sun).addShadowCaster(shed);
}

/** A project with a house that has a bit of everything, and a street to link it into, which is open. Both have things of brick. */
export async function makeStreet(project: string): Promise<void> {
	await mkdir(join(project, "assets"), { recursive: true });
	const write = (name: string, content: unknown) => writeFile(join(project, name), JSON.stringify(content, null, 4));
	await write("project.kvleditor", { plugins: [], packageManager: "npm", lastOpenedScene: "/assets/street.scene" });
	await write("package.json", { name: "street", private: true });
	await writeFile(join(project, "assets/birds.png"), await images.png(new Uint8Array([0, 0, 0, 255]), 1, 1, 4));

	for (const [name, build] of [
		["house", buildHouse],
		["street", buildStreet],
	] as const) {
		// A new editor each time, so that nothing of the house gets into the street's scene.
		const { editor, scene, lines } = createSceneEditor();
		editor.layout.preview.camera!.position.set(0, 300, -1000);
		build(scene);
		const path = join(project, `assets/${name}.scene`);
		// Must not exist yet, as this isn't recursive: the project needs to be a new folder.
		await mkdir(path);
		if (!(await saveScene(editor, project, path))) {
			throw new Error(lines.join("\n"));
		}
	}
	// This scene is never saved. It is there only because the texture needs one, and the sign
	// reaches the project through its serialized content.
	const sign = AdvancedDynamicTexture.CreateFullscreenUI("Sign", true, createSceneEditor().scene);
	sign.root.add(new Text("welcome"));
	await write("assets/sign.gui", { name: "Sign", uniqueId: 4713, guiType: "fullscreen", content: sign.serializeContent() });
	await mkdir(join(project, "assets/house.scene/gui"), { recursive: true });
	// The file is named after the sign's unique id, 4713, and its path starts from the assets
	// folder.
	await write("assets/house.scene/gui/4713.json", { relativePath: "sign.gui", name: "Sign" });
	// The poster gets a file although neither scene uses it.
	for (const name of ["brick", "poster"] as const) {
		await writeFile(join(project, `assets/${name}.material`), toMaterialText(createMaterial(createSceneEditor().scene, name)));
	}
}
