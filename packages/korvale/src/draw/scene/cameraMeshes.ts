import { type Camera as DrawnCamera, Group } from "three/webgpu";
import type { Vector3 } from "../../maths/vector3.ts";
import { disposeMultiDrawMesh, type MultiDrawMesh } from "../threeInternals/multiDrawMesh.ts";
import { DrawList } from "./drawList.ts";
import type { MeshCopy, MeshPart } from "./meshCopy.ts";
import type { MeshGroup } from "./meshGroup.ts";
import { type CullingCamera, ViewFrustum } from "./viewFrustum.ts";

/** A group, as one camera sees it. */
interface SeenGroup {
	/** What three.js draws. Transparent groups have as many as other groups stand between their members. */
	drawn: MultiDrawMesh[];
	/** How many of them the present frame has used. */
	used: number;
	/** Replaces the list while only a part of the frame is redrawn. */
	part: DrawList | null;
	/** State of the group when all of its members were listed; -1 when only some are. */
	version: number;
	geometryVersion: number;
}

/** Back to front. Of surfaces at the same depth, the later mesh lies on top, in whatever order they were read. */
const compareDepths = (a: MeshPart, b: MeshPart): number => b.depth - a.depth || a.copy.mesh.uniqueId - b.copy.mesh.uniqueId;

/** What one camera sees of a scene's meshes. Several cameras may alternate, so each has its own. */
export class CameraMeshes {
	readonly drawn = new Group();
	/** The frame in which it was last used. */
	lastUsed = 0;
	private readonly view = new ViewFrustum();
	private readonly partView = new ViewFrustum();
	private readonly seen = new Map<MeshGroup, SeenGroup>();
	/** The transparent parts in the order of the last frame, which is usually still right and quickly verified. */
	private readonly transparent: MeshPart[] = [];
	private readonly between: Iterable<Vector3>;

	constructor(groups: Iterable<MeshGroup>, between: Iterable<Vector3>) {
		this.between = between;
		this.drawn.matrixWorldAutoUpdate = false;
		for (const group of groups) {
			if (group.isTransparent) {
				this.transparent.push(...group.members);
			}
		}
	}

	addTransparent(part: MeshPart): void {
		this.transparent.push(part);
	}

	update(groups: Iterable<MeshGroup>, camera: DrawnCamera): void {
		this.view.update(camera);
		for (const group of groups) {
			this.groupOf(group).used = 0;
			if (group.isShown && !group.isTransparent) {
				this.listMembers(group);
			}
		}
		this.listTransparent();
		for (const [group, seen] of this.seen) {
			for (let index = seen.used; index < seen.drawn.length; index++) {
				seen.drawn[index]!.visible = false;
			}
			if (group.isDisposed) {
				this.forget(group, seen);
			}
		}
	}

	/** Whether the lists that this camera has drawn last are still right after a mesh has moved. */
	keepsOrder(copy: MeshCopy): boolean {
		for (const { group } of copy.parts) {
			if (
				group!.isTransparent ||
				copy.look.hasInstances ||
				copy.look.isSky ||
				(group!.cullsMembers && this.view.sees(copy) !== copy.isInView)
			) {
				return false;
			}
		}
		return true;
	}

	private groupOf(group: MeshGroup): SeenGroup {
		let seen = this.seen.get(group);
		if (!seen) {
			seen = { drawn: [], used: 0, part: null, version: -1, geometryVersion: -1 };
			this.seen.set(group, seen);
		}
		return seen;
	}

	/** Creates one more object that draws members of this group. */
	next(group: MeshGroup): MultiDrawMesh {
		const seen = this.groupOf(group);
		let drawn = seen.drawn[seen.used];
		if (!drawn) {
			drawn = group.makeDrawn(group.parts.surface);
			seen.drawn.push(drawn);
			this.drawn.add(drawn);
		}
		seen.used++;
		drawn.visible = true;
		return drawn;
	}

	private listMembers(group: MeshGroup): void {
		group.sort();
		const { members, version } = group;
		const [first] = members;
		const { copy, geometry } = first!;
		const seen = this.groupOf(group);
		const drawn = this.next(group);
		const { list } = drawn.userData;
		const cullsMembers = !copy.look.hasInstances && (group.isMixed || group.isSmall || group.isHeavy);
		group.cullsMembers = cullsMembers;
		if (cullsMembers || seen.version !== version || seen.geometryVersion !== geometry.version) {
			seen.version = cullsMembers ? -1 : version;
			seen.geometryVersion = geometry.version;
			group.begin(list);
			for (const member of members) {
				if (cullsMembers) {
					member.copy.isInView = this.view.sees(member.copy);
				}
				if (!cullsMembers || member.copy.isInView) {
					member.addTo(list);
				}
			}
			list.end();
		}
		drawn.visible = list.length > 0 && (!copy.look.hasInstances || this.view.sees(copy));
	}

	/**
	 * Sorts from back to front. Neighbours of the same group are drawn with one call; if others are between them, the group is
	 * drawn again.
	 */
	private listTransparent(): void {
		const { transparent: parts, view } = this;
		let count = 0;
		let isSorted = true;
		for (const part of parts) {
			if (part.group) {
				part.depth = part.copy.look.isSky ? Number.MAX_VALUE : view.depthOf(part.copy);
				isSorted &&= count === 0 || compareDepths(parts[count - 1]!, part) <= 0;
				parts[count++] = part;
			}
		}
		parts.length = count;
		if (!isSorted) {
			parts.sort(compareDepths);
		}

		const otherDepths = Array.from(this.between, ({ x, y, z }) => view.depthOf({ x, y, z: -z })).sort((a, b) => b - a);
		let passed = 0;
		let group: MeshGroup | null = null;
		let drawn: MultiDrawMesh | null = null;
		for (const part of parts) {
			if (!part.group!.isShown || !view.sees(part.copy)) {
				continue;
			}
			const previous = passed;
			while (passed < otherDepths.length && otherDepths[passed]! > part.depth) {
				passed++;
			}
			if (part.group !== group || passed !== previous) {
				drawn?.userData.list.end();
				group = part.group!;
				drawn = this.next(group);
				drawn.userData.depth = part.depth;
				group.begin(drawn.userData.list);
			}
			part.addSorted(drawn!.userData.list);
		}
		drawn?.userData.list.end();
	}

	/** Makes everything visible to three.js while `run` is running, even outside the frustum. */
	withUnseen<T>(run: () => T): T {
		const unseen: MultiDrawMesh[] = [];
		for (const [group, seen] of this.seen) {
			if (group.isShown && !seen.drawn[0]?.visible) {
				seen.used = 0;
				unseen.push(this.next(group));
			}
		}
		const result = run();
		for (const drawn of unseen) {
			drawn.visible = false;
		}
		return result;
	}

	/**
	 * Restricts what is visible to three.js to this frustum while `run` is running. Transparent objects aren't culled, so that
	 * their order stays the same.
	 */
	withPart(frustum: CullingCamera, run: () => void): void {
		this.partView.update(frustum);
		const lists: [MultiDrawMesh, DrawList][] = [];
		for (const [group, seen] of this.seen) {
			const [drawn] = seen.drawn;
			if (!drawn?.visible || group.isTransparent || !group.parts.surface.staysInside) {
				continue;
			}
			seen.part ??= new DrawList();
			group.listMembers(seen.part, (copy) => this.partView.sees(copy));
			lists.push([drawn, drawn.userData.list]);
			drawn.userData.list = seen.part;
		}
		try {
			run();
		} finally {
			for (const [drawn, list] of lists) {
				drawn.userData.list = list;
			}
		}
	}

	private forget(group: MeshGroup, { drawn: all, part }: SeenGroup): void {
		part?.dispose();
		for (const drawn of all) {
			disposeMultiDrawMesh(drawn);
		}
		this.seen.delete(group);
	}

	dispose(): void {
		for (const [group, seen] of this.seen) {
			this.forget(group, seen);
		}
		this.drawn.removeFromParent();
	}
}
