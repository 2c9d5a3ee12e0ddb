import type { AbstractMesh, AssetContainer, Material, MultiMaterial, Node, PlainRecord, TransformNode } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { loadImportedSceneFile } from "../../loader/import.ts";
import { isMesh, isNode } from "../../tools/guards/nodes.ts";
import { isMaterialUsed } from "../../tools/material/in-use.ts";
import { isTextureUsed } from "../../tools/texture/in-use.ts";

/** On the root of a model that follows its file: the file's path in the project. */
export const sourceAssetMetadataKey = "editorSourceAsset";

/** On all nodes that came with it. What has none was hung there by the user, and stays when the model is read again. */
const partKey = "editorSourceAssetPart";

type Root = TransformNode & { metadata: PlainRecord | null };

/** From now on the model follows its file. */
export function linkToSourceAsset(root: Node, relativePath: string): void {
	root.metadata = { ...root.metadata, [sourceAssetMetadataKey]: relativePath };
	for (const node of root.getDescendants()) {
		node.metadata = { ...node.metadata, [partKey]: true };
	}
}

const listRoots = ({ meshes, transformNodes, lights }: AssetContainer): Node[] =>
	[...meshes, ...transformNodes, ...lights].filter(({ parent }) => !parent);

/** Reads the file again for each model that follows it, and puts the new one in the old one's place. */
export async function reloadMeshes(editor: EditorWindow, relativePath: string, absolutePath: string): Promise<number> {
	const { scene } = editor.layout.preview;
	const isFollowing = ({ metadata }: Node) => metadata?.[sourceAssetMetadataKey] === relativePath;
	const roots = scene ? [...scene.meshes, ...scene.transformNodes].filter(isFollowing) : [];
	let count = 0;
	for (const root of roots as Root[]) {
		const loaded = root.isDisposed() ? null : await loadImportedSceneFile(scene!, absolutePath, editor); // it has roots
		const [first, ...others] = loaded ? listRoots(loaded) : [];
		// Somebody may have removed the model in the meantime.
		if (first && others.length === 0 && !root.isDisposed()) {
			linkToSourceAsset(first, relativePath);
			replaceHierarchy(editor, root, first as Root); // models have no light for a root
			count++;
		} else {
			loaded?.dispose();
		}
	}
	return count;
}

const transformed = ["position", "rotation", "scaling"] as const;

function takePlace(node: TransformNode | AbstractMesh, former: TransformNode | AbstractMesh): void {
	node.parent = former.parent;
	node.name = former.name;
	for (const key of transformed) {
		node[key].copyFrom(former[key]);
	}
	node.rotationQuaternion = former.rotationQuaternion?.clone() ?? null;
	node.metadata = former.metadata;
	node.setEnabled(former.isEnabled(false));
}

/** What only the old model used goes with it. */
class Belongings {
	private readonly _materials: Material[];
	private readonly _textures;
	private readonly _skeletons;
	private readonly _groups;

	constructor(nodes: Set<Node>, meshes: AbstractMesh[]) {
		const scene = meshes[0]?.getScene();
		const worn = meshes.flatMap(({ material }) => [material, ...((material as MultiMaterial | null)?.subMaterials ?? [])]);
		this._materials = [...new Set(worn)].filter((material) => material !== null);
		this._textures = new Set(this._materials.flatMap((material) => material.getActiveTextures()));
		this._skeletons = new Set(meshes.flatMap(({ skeleton }) => skeleton ?? []));
		const moved = new Set<unknown>([...nodes, ...[...this._skeletons].flatMap(({ bones }) => bones)]);
		this._groups = (scene?.animationGroups ?? []).filter(
			({ targetedAnimations }) => targetedAnimations.length > 0 && targetedAnimations.every(({ target }) => moved.has(target)),
		);
	}

	dispose(scene: NonNullable<EditorWindow["layout"]["preview"]["scene"]>): void {
		for (const group of this._groups) {
			group.dispose();
		}
		for (const skeleton of this._skeletons) {
			if (!scene.meshes.some((mesh) => mesh.skeleton === skeleton)) {
				skeleton.dispose();
			}
		}
		// Those that hold others come first.
		for (const material of this._materials.toSorted((a, b) => Number("subMaterials" in b) - Number("subMaterials" in a))) {
			if (!isMaterialUsed(material)) {
				material.dispose();
			}
		}
		for (const texture of this._textures) {
			if (!isTextureUsed(texture)) {
				texture.dispose();
			}
		}
	}
}

/** The new root becomes the old one to all that know it: place, name, ids, scripts, and what the user has hung below. */
function replaceHierarchy({ layout: { preview, inspector } }: EditorWindow, oldRoot: Root, newRoot: Root): void {
	const { scene } = preview;
	const all = [oldRoot, ...oldRoot.getDescendants()];
	const isMarked = all.some(({ metadata }) => metadata?.[partKey]);
	const isPart = (node: Node) => node === oldRoot || !isMarked || Boolean(node.metadata?.[partKey]);
	const newNodes = newRoot.getDescendants();
	for (const node of all.filter((node) => !isPart(node) && node.parent && isPart(node.parent))) {
		node.parent = newNodes.find(({ name }) => name === node.parent!.name) ?? newRoot;
	}
	const oldNodes = new Set<Node>([oldRoot, ...oldRoot.getDescendants()]);
	const oldMeshes = [...oldNodes].filter(isMesh);
	const newMeshes = [newRoot, ...newNodes].filter(isMesh);

	takePlace(newRoot, oldRoot);
	const renumbered: [node: Node, id: string, uniqueId: number][] = [[newRoot, oldRoot.id, oldRoot.uniqueId]];
	// Instances end with their mesh; those that the user has placed elsewhere come again.
	for (const mesh of oldMeshes) {
		const source = newMeshes.find(({ name }) => name === mesh.name);
		for (const former of source ? mesh.instances.filter((instance) => !oldNodes.has(instance)) : []) {
			const instance = source!.createInstance(former.name); // there is one
			takePlace(instance, former);
			instance.isVisible = former.isVisible;
			renumbered.push([instance, former.id, former.uniqueId]);
		}
	}
	const belongings = new Belongings(oldNodes, oldMeshes);
	const isShown = isNode(inspector.state.editedObject) && oldNodes.has(inspector.state.editedObject);
	oldRoot.dispose();
	// Only now: two objects of one number would take each other's files.
	for (const [node, id, uniqueId] of renumbered) {
		Object.assign(node, { id, uniqueId });
	}
	belongings.dispose(scene!); // the old model lay in it
	if (isShown) {
		inspector.setEditedObject(newRoot);
		preview.gizmo.setAttachedObject(newRoot);
	}
}
