import { type AssetContainer, type Node, RegisterNodeType, type Scene, Tools, TransformNode } from "korvale";
import { setLinkOfAnimationGroup } from "korvale-editor-tools";
import { WaterMaterial } from "korvale-materials";
import { isSceneLinkNode } from "../../tools/guards/scene.ts";
import { getOwner, isLinked, listShown } from "../../tools/scene/contents.ts";
import { findByPath, getObjectPath } from "../../tools/scene/object-path.ts";

const shown = Symbol("shown");

/**
 * Shows another scene of the project below itself, as a single object. What it shows belongs to that scene: it moves with the
 * link, is disposed with it, and is never saved with the scene that contains the link. project/load/scene-link.ts fills it.
 */
export class SceneLinkNode extends TransformNode {
	static serializedFields = { _relativePath: "value" } as const;

	/** The scene folder, as seen from the project. Not null at first: by the type of this value, damaged files are noticed. */
	_relativePath: string | null = "";

	// A symbol, so that it counts as no field that could be animated or saved.
	private [shown]: AssetContainer | null = null;

	get relativePath(): string | null {
		return this._relativePath || null;
	}

	/** Everything that is shown, with the materials and textures that only this copy uses. */
	get content(): AssetContainer | null {
		return this[shown];
	}

	override getClassName(): string {
		return "SceneLinkNode";
	}

	/** Replaces what is shown, and disposes the previous content. */
	show(content: AssetContainer | null): void {
		const before = this[shown];
		this[shown] = content;
		if (content) {
			const nodes: Node[] = [...content.transformNodes, ...content.meshes, ...content.lights, ...content.cameras];
			// Some were only needed to make others.
			for (const node of nodes.filter((node) => !node.isDisposed())) {
				node.parent ??= this;
			}
			for (const manager of content.spriteManagers) {
				manager.parent = this;
			}
			for (const group of content.animationGroups) {
				// Animation groups have no parent that would tell scripts and cinematics where they come from.
				Tools.AddTags(group, "from-scene-link");
				setLinkOfAnimationGroup(group, getObjectPath(this));
			}
			content.addAllToScene();
		}
		before?.dispose();
	}

	/** Can't be cloned: what it shows belongs to another scene. */
	override clone(): null {
		return null;
	}

	override dispose(doNotRecurse?: boolean, disposeMaterialAndTextures?: boolean): void {
		this[shown]?.dispose();
		this[shown] = null;
		super.dispose(doNotRecurse, disposeMaterialAndTextures);
	}
}

// Water can mirror what a link shows.
const { find } = WaterMaterial.meshNames;
Object.assign(WaterMaterial.meshNames, {
	// In a linked scene, water refers to meshes by the ids that they have here.
	get: (water, mesh) => (isLinked(water) ? mesh.id : getObjectPath(mesh)),
	find: (water, name) => find(water, name) ?? findByPath(listShown(water.getScene(), "meshes"), name, getOwner(water)),
} satisfies typeof WaterMaterial.meshNames);

RegisterNodeType("SceneLinkNode", (name, scene) => new SceneLinkNode(name, scene));

export const listLinks = (scene: Scene): SceneLinkNode[] => listShown(scene, "transformNodes").filter(isSceneLinkNode);

declare module "../../tools/guards/own-kinds.ts" {
	interface OwnKinds {
		SceneLinkNode: SceneLinkNode;
	}
}
