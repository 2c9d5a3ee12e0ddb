/*
 * Lists, makes and edits materials for agents, puts images of the project into texture slots and
 * sets the scene's environment. Paths are resolved and checked before anything is loaded from
 * them. Because that takes time, in which the user may close the scene or delete the material,
 * handlers check again after waiting and before they change anything. Textures for slots and for
 * the environment both go through `loadTexture`.
 */
import { files, paths } from "desktop-shell/page";
import { type BaseTexture, type Material, type Scene, Texture } from "korvale";
import { isAsset } from "../../assets/index.ts";
import { loadDroppedTexture } from "../../editor/fields/texture/drop.ts";
import { libraryMaterialCommands, materialCommands } from "../../project/material-commands.ts";
import { rememberMaterial, toMaterialText } from "../../project/material-files.ts";
import { toFileName } from "../../tools/assets/file-name.ts";
import { giveNewIds } from "../../tools/new-ids.ts";
import { configureImportedTexture } from "../../tools/node/imported.ts";
import { listShown } from "../../tools/scene/contents.ts";
import { layInSlot, matchGlow } from "../../tools/texture/placement.ts";
import type { materialsTools } from "../descriptions/materials.ts";
import type { HandlersOf, MCPToolHandler } from "../handler.ts";
import { materialTypesCatalog } from "../material-types.ts";
import { writeNewFile } from "../new-file.ts";
import { checkIsThere, resolveOwnMaterial } from "../objects.ts";
import { getProjectFolder, resolveProjectPath } from "../project.ts";
import { checkTextureSlot, deepSetAll, tellUnknown } from "../properties.ts";
import { changeWithoutPreview, checkIsOpen, showInInspector, tellChanged } from "../show.ts";

/** In the order of the catalogue. */
const makers = [...materialCommands, ...libraryMaterialCommands];

const describe = (material: Material) => ({ id: material.id, name: material.name, className: material.getClassName() });

/** The absolute path of an image that an agent names by its path in the project. */
async function findImage(path: unknown): Promise<string> {
	const absolute = await resolveProjectPath(path);
	// Refuses a folder as well as a missing file.
	if (!(await files.stat(absolute))?.isFile) {
		throw new Error(`No image found at ${path}.`);
	}
	return absolute;
}

/** As if it had been dropped on a field. */
function loadTexture(scene: Scene, path: string, acceptCubeTexture: boolean): BaseTexture {
	// Slots take no pictures that only models bring, but the engine reads them.
	const isOfModel = isAsset(path, "targa", "modelTexture");
	// `acceptCubeTexture` matters only for the second way; a picture of the first kind is loaded
	// as a plain texture.
	const texture = isOfModel ? configureImportedTexture(new Texture(path, scene)) : loadDroppedTexture(path, scene, { acceptCubeTexture });
	// The ending is added only where cube textures aren't taken, since there the file may well be
	// an image, just not a flat one.
	if (!texture) {
		throw new Error(`"${paths.basename(path)}" is not an image${acceptCubeTexture ? "" : " that can lie on a surface"}.`);
	}
	return texture;
}

const create: MCPToolHandler = async (scene, { type, name, folder }, { editor }) => {
	const index = materialTypesCatalog.findIndex((entry) => entry.type === type);
	if (index < 0) {
		throw new Error(`Unknown material type: ${type}`);
	}
	const target = folder ? await resolveProjectPath(folder) : paths.join(getProjectFolder(), "assets");
	// Resolving the folder was awaited, so the scene may have been closed by now; nothing has been
	// made yet.
	checkIsOpen(editor, scene);
	// The catalogue and `makers` are matched by position alone. An entry added or moved in just
	// one of them would make the wrong kind of material.
	const material = makers[index]!.make(scene);
	if (name) {
		material.name = String(name);
	}
	// One text serves both the file and `rememberMaterial`, so that what is remembered is exactly
	// what was written. The name has to be set before.
	const text = toMaterialText(material);
	const path = await writeNewFile(editor, target, toFileName(material.name), ".material", text);
	rememberMaterial(material, JSON.parse(text));
	tellChanged();
	// Not waited for: the answer doesn't depend on the asset list being redrawn.
	void editor.layout.assets.refresh();
	return { id: material.id, name: material.name, path: paths.relative(getProjectFolder(), path) };
};

export const materialsHandlers: HandlersOf<typeof materialsTools> = {
	list_materials: (scene) => ({ materials: listShown(scene, "materials").map(describe) }),

	list_material_types: () => ({ types: materialTypesCatalog }),

	create_material: create,

	set_material_properties(scene, { materialId, properties }, { editor }) {
		const material = resolveOwnMaterial(scene, materialId);
		// The report of `deepSetAll` becomes part of the answer.
		const report = changeWithoutPreview(() => deepSetAll(material, properties));
		showInInspector(editor, material);
		return { ...describe(material), ...report };
	},

	async assign_texture_to_material(scene, { materialId, texturePath, channel }, { editor }) {
		const material = resolveOwnMaterial(scene, materialId);
		// Checked before the file is looked up, so a wrong slot is refused without waiting.
		checkTextureSlot(material, channel);
		// A channel that the material lacks is only reported; the texture is still assigned below.
		const unknown = channel in material ? [] : [channel];
		const path = await findImage(texturePath);
		// The material was found before the wait and may be gone since.
		checkIsThere(material);
		// Only the reflection slot may take a cube texture; the others need a flat image.
		const texture = loadTexture(scene, path, channel === "reflectionTexture");
		layInSlot(texture, material, channel);
		// The first call returns a function, which is run on the texture at once. Both happen
		// before the texture is in the slot.
		matchGlow(material, channel, texture)(texture);
		(material as unknown as Record<string, unknown>)[channel] = texture; // any slot of its class
		showInInspector(editor, material);
		tellChanged();
		return { ...describe(material), channel, texture: paths.basename(path), ...tellUnknown(unknown) };
	},

	async set_environment_texture(scene, { texturePath, createSkybox = false }, { editor }) {
		const path = await findImage(texturePath);
		// Being a file isn't enough here: an ordinary picture such as a .png is refused before a
		// texture is made of it.
		if (!isAsset(path, "environment", "panorama", "exr")) {
			throw new Error(`"${texturePath}" is not a panorama: environments are .env and .hdr files.`);
		}
		// Has to come after the wait, as the texture is made in this scene.
		checkIsOpen(editor, scene);
		const texture = loadTexture(scene, path, true);
		scene.environmentTexture = texture;
		if (createSkybox) {
			// The environment was set above, so the skybox mustn't set it again.
			const skybox = scene.createDefaultSkybox(texture, { size: 10_000, blur: 0.3, setGlobalEnvironment: false });
			// The mesh and its material are two objects, and each needs ids of its own.
			giveNewIds(skybox);
			giveNewIds(skybox.material!); // it comes with one
		}
		tellChanged();
		return { ok: true };
	},
};
