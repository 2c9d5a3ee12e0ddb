/*
 * Shows the fields that take a file, a scene object or a texture, beside samples that can be
 * dragged onto them. Loading the module builds a small scene and replaces files.readJson with a
 * lookup in the sample contents, so both are ready before anything is drawn. A drag carries a path
 * or an id as JSON, and the fields edit the shared objects links and assets, the surface material
 * and the scene itself. The page's functions read the result from links.
 */
import { files, paths } from "desktop-shell/page";
import {
	ClusteredLightContainer,
	MeshBuilder,
	NullEngine,
	ParticleSystem,
	PBRMaterial,
	PointLight,
	Scene,
	TransformNode,
	Vector3,
} from "korvale";
import { assetsDragType, graphNodeDragType } from "../../editor/dragged.ts";
import { EditorInspectorAssetField } from "../../editor/fields/asset.tsx";
import { EditorInspectorSceneEntityField } from "../../editor/fields/entity.tsx";
import { EditorInspectorSectionField } from "../../editor/fields/section.tsx";
import { EditorInspectorTextureField } from "../../editor/fields/texture/texture.tsx";
import { projectConfiguration } from "../../tools/project-configuration.ts";

/**
 * One scene serves everything here: the entity fields search it, the drag samples list its
 * objects, the surface material belongs to it, and the last slot edits its own environment
 * texture.
 */
const scene = new Scene(new NullEngine());
/**
 * Overwrites the id and returns the same object, so it can wrap a constructor call. The ids have
 * to be fixed and distinct: they are what a drag carries, and the samples use them as React keys.
 */
const identify = <T extends { id: string }>(object: T, id: string) => Object.assign(object, { id });
// This is the id that links.any begins with, so that slot starts on an object that exists, unlike
// the one for links.removed.
identify(MeshBuilder.CreateBox("Crate", {}, scene), "crate");
// The own property hides the method of the prototype: the object reports itself as a SoundNode but
// is still built as a TransformNode.
identify(Object.assign(new TransformNode("Wind", scene), { getClassName: () => "SoundNode" }), "wind");
/**
 * Kept in a variable because the drag samples list it and its lights by hand, beside the
 * collections of the scene.
 */
const container = identify(new ClusteredLightContainer("Many lights", [], scene), "container");
container.addLight(identify(new PointLight("One of many", Vector3.Zero(), scene), "one"));

identify(new ParticleSystem("Fire", 10, scene), "fire");

/** Files to drag, with what is in those that slots look into. */
const sampleFiles: Record<string, string> = {
	"data.json": "{}",
	"broken.json": "{",
	"menu.gui": "",
	"fire.npss": "",
	"main.scene": "",
	"intro.cinematic": "",
	"harbour.navmesh": "",
	"sailor.ragdoll": "",
	"metal.material": '{ "customType": "KORVALE.PBRMaterial" }',
	"paint.material": "{}",
	"wood.png": "",
	"sky.env": "",
	"sky.hdr": "",
	"warm.3dl": "",
};
// There is no disk behind this page.
files.readJson = async <T,>(path: string) => JSON.parse(sampleFiles[paths.basename(path)] ?? "") as T;

/**
 * Each name serves as property of assets, as label and as asset type, so one more entry here gives
 * one more slot.
 */
const assetTypes = ["json", "gui", "nodeParticleSystemSet", "scene", "cinematic", "navmesh", "ragdoll"];
/**
 * The key restricted is no asset type, so it is added here only. Its slot takes materials limited
 * to PBRMaterial: metal.material names that type in its content, paint.material names none.
 */
const assets = Object.fromEntries([...assetTypes, "restricted"].map((name) => [name, null]));

/** What can be dropped on the slots, as assets browser and scene tree would drag it. */
function DragSamples() {
	// Files are dragged by full path, objects by id. The last part of the path leads back to the
	// content: /project/assets/metal.material is read as metal.material. A file with empty or
	// broken content makes readJson reject.
	const samples = [
		...Object.keys(sampleFiles).map((name) => ({ name, type: assetsDragType, dragged: `/project/assets/${name}` })),
		...[...scene.meshes, ...scene.transformNodes, ...scene.particleSystems, container, ...container.lights].map(({ name, id }) => ({
			name,
			type: graphNodeDragType,
			dragged: id,
		})),
	];
	// The data is a list even for a single object, so Crate is dragged as ["crate"].
	return (
		<div className="flex flex-wrap gap-1">
			{samples.map(({ name, type, dragged }) => (
				<span
					key={dragged}
					draggable
					className="rounded-md border px-1.5 text-sm"
					onDragStart={({ dataTransfer }) => dataTransfer.setData(type, JSON.stringify([dragged]))}
				>
					{name}
				</span>
			))}
		</div>
	);
}

/** What the slots hold. */
export const links = {
	script: null as string | null,
	material: "assets/wood.material",
	node: null as object | string | null,
	sound: null as object | null,
	particles: null as object | null,
	any: "crate" as object | string | null,
	removed: "long gone" as object | string | null,
	surface: new PBRMaterial("Surface", scene),
	// Gives wearMirroredTexture the scene for its texture. It is no slot, so readLinks leaves it
	// out.
	getScene: () => scene,
	colorGradingTexture: null,
	environmentTexture: null,
};

export function SlotSamples() {
	// Has to be set before the fields are drawn, and children render after this function returns.
	// The folder is the one the dragged paths begin with. A path that is already set stays.
	projectConfiguration.path ??= "/project/project.kvleditor";
	return (
		<EditorInspectorSectionField title="Slots">
			<DragSamples />
			<EditorInspectorAssetField object={links} property="script" label="Any file" />
			<EditorInspectorAssetField object={links} property="material" label="Material" assetType="material" />
			{assetTypes.map((type) => (
				<EditorInspectorAssetField key={type} object={assets} property={type} label={type} assetType={type} />
			))}
			<EditorInspectorAssetField
				object={assets}
				property="restricted"
				label="PBR material"
				assetType="material"
				typeRestriction="PBRMaterial"
			/>
			<EditorInspectorSceneEntityField object={links} property="node" label="Node" scene={scene} type="node" />
			<EditorInspectorSceneEntityField object={links} property="sound" label="Sound" scene={scene} type="sound" />
			<EditorInspectorSceneEntityField object={links} property="particles" label="Particles" scene={scene} type="particleSystem" />
			<EditorInspectorSceneEntityField object={links} property="any" label="Any object" scene={scene} />
			<EditorInspectorSceneEntityField object={links} property="removed" label="Removed object" scene={scene} />
			<EditorInspectorTextureField object={links.surface} property="albedoTexture" label="Albedo" />
			<EditorInspectorTextureField object={links.surface} property="emissiveTexture" label="Emissive" />
			<EditorInspectorTextureField object={links} property="colorGradingTexture" label="Colour grading" accept3dlTexture />
			<EditorInspectorTextureField object={links} property="environmentTexture" label="Environment" acceptCubeTexture />
			<EditorInspectorTextureField object={scene} property="environmentTexture" label="Surroundings of a scene" acceptCubeTexture />
		</EditorInspectorSectionField>
	);
}
