import type { Scene } from "korvale";
import { isNode } from "../../tools/guards/nodes.ts";
import { isAnyParticleSystem } from "../../tools/guards/particles.ts";
import { isSoundNode } from "../../tools/guards/sound.ts";
import { findLightCluster } from "../../tools/light/cluster.ts";
import { listShown, listShownNodes } from "../../tools/scene/contents.ts";
import { findByPath } from "../../tools/scene/object-path.ts";
import { graphNodeDragType, useDropZone } from "../dragged.ts";
import { useBoundValue } from "./bound-value.ts";
import { nameOf } from "./field-row.tsx";
import type { EditorInspectorFieldOptions } from "./options.ts";
import { Slot } from "./slot.tsx";
import type { ValueConversion } from "./value.ts";

/** What can be linked: a node, a particle system, or a light of the clustered container. */
export interface SceneEntity {
	id: string;
	name: string;
}

const entityTypes = { node: isNode, sound: isSoundNode, particleSystem: isAnyParticleSystem };

export interface EditorInspectorSceneEntityFieldProps extends EditorInspectorFieldOptions {
	/** The scene in which ids are looked up. */
	scene: Scene;
	/** Which kind it accepts; any when absent. */
	type?: keyof typeof entityTypes;
	/** For owners that store ids: `{ show: (id) => id, store: (entity) => entity?.id ?? null }`. */
	convert?: ValueConversion;
	onChange?: (entity: SceneEntity | null) => void;
}

/** By its id, or by the path of what a link shows. */
const findEntity = (scene: Scene, id: string): SceneEntity | null =>
	findByPath<SceneEntity>(
		[...listShownNodes(scene), ...listShown(scene, "particleSystems"), ...(findLightCluster(scene)?.lights ?? [])],
		id,
	);

/** Links an object of the scene, whose row can be dropped on it. The property may hold the object or its id, and is set to the object. */
export function EditorInspectorSceneEntityField(props: EditorInspectorSceneEntityFieldProps) {
	const { label, tooltip, scene, type, onChange, ...binding } = props;
	const bound = useBoundValue<SceneEntity | string | null>(binding, null);
	const entity = typeof bound.value === "string" ? findEntity(scene, bound.value) : (bound.value ?? null);
	const assign = (value: SceneEntity | null) => {
		if (value !== (bound.value ?? null)) {
			bound.change(value);
			onChange?.(value);
			bound.commit();
		}
	};
	const zone = useDropZone(graphNodeDragType, (id) => {
		const dropped = findEntity(scene, id);
		if (dropped && (!type || entityTypes[type](dropped))) {
			assign(dropped);
		}
	});
	return (
		<Slot
			name={nameOf(label, binding.property)}
			label={label}
			tooltip={tooltip}
			text={entity?.name ?? (bound.value ? "Not in the scene" : undefined)}
			zone={zone}
			onClear={() => assign(null)}
		/>
	);
}
