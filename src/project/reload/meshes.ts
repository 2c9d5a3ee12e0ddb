import type { AbstractMesh, AssetContainer, Node, PlainRecord, Scene, TransformNode } from "korvale";
import type { EditorWindow } from "../../editor/editor-window.ts";
import { loadImportedSceneFile } from "../../loader/import.ts";
import { isMesh, isNode } from "../../tools/guards/nodes.ts";
import { Belongings } from "../../tools/node/belongings.ts";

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

/** Paths in the project of the models that the scene follows. */
export const listFollowedModels = ({ meshes, transformNodes }: Scene): Set<string> =>
	new Set([...meshes, ...transformNodes].map(({ metadata }) => metadata?.[sourceAssetMetadataKey]).filter(Boolean));

const listRoots = ({ meshes, transformNodes, lights }: AssetContainer): Node[] =>
	[...meshes, ...transformNodes, ...lights].filter(({ parent }) => !parent);

let running: Promise<unknown> = Promise.resolve();

/**
 * Reads the file again for each model that follows it, and puts the new one in the old one's place. One after the other: of two at
 * once, as an agent and the watcher of its files may ask, one would find no model any more.
 */
export function reloadMeshes(editor: EditorWindow, relativePath: string, absolutePath: string): Promise<number> {
	const reload = running.then(() => replaceMeshes(editor, relativePath, absolutePath));
	running = reload.catch(() => {});
	return reload;
}

async function replaceMeshes(editor: EditorWindow, relativePath: string, absolutePath: string): Promise<number> {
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
