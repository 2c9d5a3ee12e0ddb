import { paths } from "desktop-shell/page";
import { type Node, type PlainRecord, Scene, SerializeFields } from "korvale";
import { hang, isAround } from "../../editor/edits/move-nodes.ts";
import { removeObjects } from "../../editor/edits/remove.ts";
import { listUppermost } from "../../editor/edits/uppermost.ts";
import { rotateByEulerAngles } from "../../editor/timeline/animated-value.ts";
import { saveProject, waitForRunningSave } from "../../project/save/save.ts";
import { isRemnant } from "../../project/scene-folder.ts";
import { isGameRunning } from "../../tools/activity.ts";
import {
	isAbstractMesh,
	isAnyTransformNode,
	isClusteredLightContainer,
	isEditorCamera,
	isLight,
	isNode,
} from "../../tools/guards/nodes.ts";
import { whyDistorted } from "../../tools/node/parent-space.ts";
import { findShownNode, listRootNodes, listShown } from "../../tools/scene/contents.ts";
import { showConfirm } from "../../ui/show-dialog.tsx";
import { addToCluster } from "../cluster.ts";
import type { sceneTools } from "../descriptions/scene.ts";
import type { HandlersOf } from "../handler.ts";
import {
	checkCanDelete,
	refuseLocked,
	resolveEditableNode,
	resolveNode,
	resolveOptionalParent,
	resolveOwnNode,
	toNodeSummary,
} from "../objects.ts";
import { describePhysics } from "../physics.ts";
import { findInProject, getProjectFolder, getSceneName } from "../project.ts";
import { deepSetAll } from "../properties.ts";
import { changeWithoutPreview, showChanged, showNow, showObject } from "../show.ts";
import { setTransformValues, transformNames } from "../transform-values.ts";

const describeNode = (node: Node): PlainRecord => ({ id: node.id, name: node.name, type: node.getClassName() });
const describeTree = (node: Node): PlainRecord => ({ ...describeNode(node), children: node.getChildren().map(describeTree) });

const describeSettings = (scene: Scene): PlainRecord => ({
	...SerializeFields(scene),
	environmentTexture: scene.environmentTexture?.name ?? null,
	activeCamera: scene.activeCamera?.name ?? null,
});

/** Other values of the scene, such as `lightsEnabled`, last until it is closed. */
const isSaved = (path: string) => /^metadata(\.|$)/.test(path) || Object.hasOwn(Scene.serializedFields, path.split(".")[0]!);

/** The scene's lists of objects are not settings. */
function checkAreSettings(scene: Scene, properties: unknown): void {
	for (const path of Object.keys(properties ?? {})) {
		const [name, ...rest] = path.split(".");
		if (rest.length > 0 && Array.isArray((scene as PlainRecord)[name!])) {
			throw new Error(`Cannot set property "${path}": "${name}" is a list of objects, which have tools of their own.`);
		}
	}
}

/** Nodes of the editor itself, which can't be removed. */
const isEquipment = (node: Node) => isEditorCamera(node) || isClusteredLightContainer(node);

/** What `get_node` returns beside the values that all nodes have. */
function describeKind(node: Node): PlainRecord {
	const record = node as PlainRecord; // which properties there are depends on the kind
	if (isAbstractMesh(node)) {
		return { isVisible: node.isVisible, materialId: node.material?.id ?? null, physics: describePhysics(node) };
	}
	if (isClusteredLightContainer(node)) {
		// The scene's look-ups don't find them.
		return { lights: node.lights.map(({ id, name }) => ({ id, name })) };
	}
	if ("fov" in record) {
		const target = record["getTarget"]?.() ?? record["target"];
		return { ...(target && { target: target.asArray() }), fov: record["fov"], minZ: record["minZ"], maxZ: record["maxZ"] };
	}
	if (isLight(node)) {
		const { range, angle } = record;
		return { intensity: node.intensity, diffuse: node.diffuse.asArray(), range, angle };
	}
	return {};
}

export const sceneHandlers: HandlersOf<typeof sceneTools> = {
	get_scene_hierarchy(scene, { rootNodeName, skip = 0 }) {
		const root = rootNodeName ? findShownNode(scene, "name", rootNodeName) : null;
		const shown = (root ? root.getChildren() : listRootNodes(scene)).slice(skip).map(describeTree);
		return root ? [{ ...describeNode(root), children: shown }] : shown;
	},

	async list_scenes(_scene, _data, { editor }) {
		const folder = getProjectFolder();
		const open = editor.state.lastOpenedScenePath;
		const folders = await findInProject(folder, [".scene"]);
		const areRemnants = await Promise.all(folders.map((path) => isRemnant(paths.join(folder, path))));
		const found = folders.filter((_, index) => !areRemnants[index]);
		const isActive = (path: string) => open !== null && paths.normalize(open) === paths.join(folder, path);
		return { scenes: found.map((path) => ({ name: getSceneName(path), path, isActive: isActive(path) })) };
	},

	get_active_scene(scene, _data, { editor }) {
		const folder = getProjectFolder();
		const open = editor.state.lastOpenedScenePath;
		return {
			name: open && getSceneName(open),
			path: open && paths.relative(folder, open),
			meshCount: listShown(scene, "meshes").length,
			lightCount: listShown(scene, "lights").length,
			materialCount: listShown(scene, "materials").length,
		};
	},

	async save_scene(_scene, _data, { editor }) {
		const isWanted = await showConfirm(
			"Save the project?",
			"The AI assistant asks to save the project. Review its changes in the scene first if you want: you can also keep editing and save later yourself.",
			{ confirmText: "Save", cancelText: "Not now", isUnexpected: true },
		);
		if (!isWanted) {
			return {
				saved: false,
				message:
					"The user chose not to save now: they review the changes and save the project themselves. Don't save again unless they ask.",
			};
		}
		await waitForRunningSave();
		return (await saveProject(editor))
			? { saved: true }
			: { saved: false, message: "Not everything could be saved. The console says why." };
	},

	get_scene_settings: (scene) => describeSettings(scene),

	set_scene_settings(scene, { properties }) {
		checkAreSettings(scene, properties);
		const news = changeWithoutPreview(() => deepSetAll(scene, properties));
		const unsavedProperties = Object.keys(properties ?? {}).filter((path) => !isSaved(path));
		return { ...describeSettings(scene), ...news, ...(unsavedProperties.length > 0 && { unsavedProperties }) };
	},

	get_node(scene, { nodeId, nodeName }) {
		const node = resolveNode(scene, nodeId, nodeName);
		const { isVisible, materialId, ...summary } = toNodeSummary(node);
		const { id, name, className, isEnabled, parentId, ...transform } = summary;
		const { rotationQuaternion } = node as PlainRecord;
		// Files keep the body there. It says nothing about the present one.
		const { physicsAggregate: _, ...metadata } = node.metadata ?? {};
		return {
			...{ id, name, className, isEnabled, parentId },
			metadata: node.metadata ? metadata : null,
			...transform,
			...(rotationQuaternion && { rotationQuaternion: rotationQuaternion.asArray() }),
			...describeKind(node),
		};
	},

	set_node_transform(scene, { nodeId, nodeName, ...values }, { editor }) {
		const node = refuseLocked(resolveOwnNode(scene, nodeId, nodeName));
		if (!changeWithoutPreview(() => setTransformValues(node, values))) {
			throw new Error(`Node "${node.name}" does not support any of the provided transform properties (${transformNames.join(", ")}).`);
		}
		showObject(editor, node);
		return toNodeSummary(node);
	},

	set_node_properties(scene, { nodeId, nodeName, properties }, { editor }) {
		// What is locked can still be hidden, and unlocked.
		const isEdit = Object.keys(properties ?? {}).some((path) => !/^(metadata|isEnabled|isVisible|visibility)\b/.test(path));
		const node = (isEdit ? resolveEditableNode : resolveOwnNode)(scene, nodeId, nodeName);
		const news = changeWithoutPreview(() => {
			for (const path of Object.keys(properties ?? {})) {
				rotateByEulerAngles(node, path);
			}
			return deepSetAll(node, properties);
		});
		showObject(editor, node);
		return { ...toNodeSummary(node), ...news };
	},

	set_node_parent(scene, { nodeId, nodeName, preserveWorldTransform = true, ...named }, { editor }) {
		const node = refuseLocked(resolveOwnNode(scene, nodeId, nodeName));
		const parent = resolveOptionalParent(scene, named);
		if (parent && isEquipment(node)) {
			throw new Error(`"${node.name}" belongs to the editor, which keeps it at the scene's root.`);
		}
		const isDistorted = changeWithoutPreview(() => {
			if (isAround(node, parent)) {
				return false;
			}
			if (isClusteredLightContainer(parent) && isLight(node)) {
				addToCluster(parent, node);
				return false;
			}
			return hang(node, parent, preserveWorldTransform && (isAbstractMesh(node) || isAnyTransformNode(node)));
		});
		showObject(editor, node);
		const message = `The node has another form now. ${whyDistorted} Group it below a node without scaling instead.`;
		return { ...toNodeSummary(node), ...(isDistorted && { message }) };
	},

	rename_node(scene, { nodeId, nodeName, newName }, { editor }) {
		const node = resolveOwnNode(scene, nodeId, nodeName);
		if (typeof newName !== "string" || !newName) {
			throw new Error('"newName" must be a text.');
		}
		node.name = newName;
		showChanged(editor, node);
		return toNodeSummary(node);
	},

	delete_node(scene, { nodeId, nodeName }, { editor, batch }) {
		const node = refuseLocked(resolveOwnNode(scene, nodeId, nodeName));
		const equipment = [node, ...node.getDescendants()].find(isEquipment);
		if (equipment) {
			const hint = equipment === node ? "" : `, and hangs below "${node.name}". Take it out with set_node_parent first`;
			throw new Error(`"${equipment.name}" belongs to the editor and can't be deleted${hint}.`);
		}
		checkCanDelete();
		const groups = [...listShown(scene, "animationGroups")];
		const message = removeObjects(editor, [node], { isFromElsewhere: true, batch });
		const left = new Set(listShown(scene, "animationGroups"));
		const deletedAnimationGroups = groups.filter((group) => !left.has(group)).map(({ name }) => name);
		return { deleted: true, ...(message && { message }), ...(deletedAnimationGroups.length > 0 && { deletedAnimationGroups }) };
	},

	select_node(scene, { nodeId, nodeName }, { editor }) {
		if (isGameRunning()) {
			throw new Error("While the scene plays, the editor shows the game, and nothing of the edited scene can be selected. Stop it first.");
		}
		showObject(editor, resolveNode(scene, nodeId, nodeName), { isWanted: true });
		return { selected: true };
	},

	get_selected_nodes(_scene, _data, { editor }) {
		showNow(editor);
		const selected = editor.layout.graph.getSelectedNodes().map(({ nodeData }) => nodeData);
		const uppermost = new Set(listUppermost(selected));
		const nodes = selected.map((object) => {
			const { id = null, name = null, getClassName } = object as PlainRecord; // any object that the tree shows
			const summary = isNode(object) ? toNodeSummary(object) : { id, name, className: getClassName?.call(object) ?? null };
			return { ...summary, ...(!uppermost.has(object) && { comesAlong: true }) };
		});
		return { count: nodes.length, nodes };
	},
};
