import { ClusteredLightContainer, MeshBuilder, NullEngine, PBRMaterial, PointLight, Scene, TransformNode, Vector3 } from "korvale";
import { EditorInspectorAssetField } from "../../editor/fields/asset.tsx";
import { EditorInspectorSceneEntityField } from "../../editor/fields/entity.tsx";
import { EditorInspectorSectionField } from "../../editor/fields/section.tsx";
import { EditorInspectorTextureField } from "../../editor/fields/texture/texture.tsx";
import { projectConfiguration } from "../../tools/project-configuration.ts";

const scene = new Scene(new NullEngine());
const identify = <T extends { id: string }>(object: T, id: string) => Object.assign(object, { id });
identify(MeshBuilder.CreateBox("Crate", {}, scene), "crate");
identify(Object.assign(new TransformNode("Wind", scene), { getClassName: () => "SoundNode" }), "wind");
const container = identify(new ClusteredLightContainer("Many lights", [], scene), "container");
container.addLight(identify(new PointLight("One of many", Vector3.Zero(), scene), "one"));

/** What the slots hold. */
export const links = {
	script: null as string | null,
	material: "assets/wood.material",
	node: null as object | string | null,
	sound: null as object | null,
	any: "crate" as object | string | null,
	surface: new PBRMaterial("Surface", scene),
	getScene: () => scene,
	colorGradingTexture: null,
	environmentTexture: null,
};

export function SlotSamples() {
	projectConfiguration.path ??= "/project/project.kvleditor";
	return (
		<EditorInspectorSectionField title="Slots">
			<EditorInspectorAssetField object={links} property="script" label="Any file" />
			<EditorInspectorAssetField object={links} property="material" label="Material" assetType="material" />
			<EditorInspectorSceneEntityField object={links} property="node" label="Node" scene={scene} type="node" />
			<EditorInspectorSceneEntityField object={links} property="sound" label="Sound" scene={scene} type="sound" />
			<EditorInspectorSceneEntityField object={links} property="any" label="Any object" scene={scene} />
			<EditorInspectorTextureField object={links.surface} property="albedoTexture" label="Albedo" />
			<EditorInspectorTextureField object={links} property="colorGradingTexture" label="Colour grading" accept3dlTexture />
			<EditorInspectorTextureField object={links} property="environmentTexture" label="Environment" acceptCubeTexture />
		</EditorInspectorSectionField>
	);
}
