import type { BufferAttribute, Camera as DrawnCamera, Material, Object3D, RenderTarget } from "three/webgpu";
import { type Inside, insideOf, type Pass, RepeatedDraw } from "../repeatedDraw.ts";
import type { ListedMesh } from "../scene/listedMesh.ts";
import type { Picture } from "./picture.ts";
import { PictureNumbers } from "./pictureNumbers.ts";

/** A drawn thing as it was when the library prepared it. */
interface Known {
	draw: RepeatedDraw;
	object: ListedMesh;
	material: Material;
	materialVersion: number;
	/** Its vertices and indices. */
	buffers: BufferAttribute[];
	versions: number[];
}

/**
 * Draws the things of a scene. From one picture to the next they are mostly the same, and only numbers have changed: then
 * all draws of the last picture are repeated. Whatever else is new, the library finds out how to draw it.
 */
export class RepeatedScene {
	/** In the order in which they are drawn, and as they stand in the scene. */
	private drawn: Known[] = [];
	private listed: Known[] = [];
	/** The last picture, when it can be repeated. */
	private pass: Pass | null = null;
	private target: RenderTarget | null = null;
	private camera: DrawnCamera | null = null;
	/** Decide how the library sets about a picture. */
	private readonly conditions = new PictureNumbers();

	render(picture: Picture): void {
		const { renderer } = picture.stage.studio;
		const { drawn, drawnCamera } = picture;
		const inside = insideOf(renderer);
		const target = renderer.getRenderTarget();
		const isOther = this.haveConditionsChanged(picture) || this.target !== target || this.camera !== drawnCamera;
		if (this.pass && !isOther && this.isAsBefore(drawn) && hasSameTextures(this.pass, target, inside)) {
			this.repeat(this.pass, inside);
			return;
		}
		this.target = target;
		this.camera = drawnCamera;
		this.pass = this.record(inside, () => renderer.render(drawn, drawnCamera));
		// Something may still wait for its shader.
		if (!this.list(drawn)) {
			this.pass = null;
		}
	}

	private haveConditionsChanged({ stage, scene, camera: { viewport }, width, height }: Picture): boolean {
		const { autoClear, autoClearColor } = stage.studio.renderer;
		const { r, g, b, a } = scene.clearColor;
		const { conditions } = this;
		conditions.begin();
		conditions.addAll([width, height, viewport.x, viewport.y, viewport.width, viewport.height]);
		conditions.addAll([r, g, b, a, autoClear ? 1 : 0, autoClearColor ? 1 : 0]);
		return conditions.end();
	}

	/** Lets the library draw. Gives the picture if it can be repeated. */
	private record({ backend: side }: Inside, render: () => void): Pass | null {
		this.drawn = [];
		if (!side.gl) {
			render();
			return null;
		}
		const { beginRender, draw } = side;
		const passes: Pass[] = [];
		let isSimple = true;
		side.beginRender = (pass) => {
			passes.push(copyPass(pass));
			beginRender.call(side, pass);
		};
		side.draw = (prepared, info) => {
			draw.call(side, prepared, info);
			isSimple &&= RepeatedDraw.canRepeat(prepared) && "list" in prepared.object.userData;
			if (isSimple) {
				this.drawn.push(describe(new RepeatedDraw(prepared, side), prepared.object as ListedMesh));
			}
		};
		try {
			render();
		} finally {
			side.beginRender = beginRender;
			side.draw = draw;
		}
		const [pass] = passes;
		return isSimple && passes.length === 1 && !pass!.mrt ? pass! : null;
	}

	/** Tells whether all that is to be seen has been drawn. */
	private list(all: Object3D): boolean {
		const known = new Map<Object3D, Known>(this.drawn.map((one) => [one.object, one]));
		let isWhole = true;
		this.listed = [];
		all.traverseVisible((object) => {
			if ("material" in object) {
				const one = known.get(object);
				isWhole &&= one !== undefined;
				this.listed.push(one!); // nobody reads it where one is missing
			}
		});
		return isWhole;
	}

	private isAsBefore(all: Object3D): boolean {
		return this.compare(all, 0) === this.listed.length && this.isInOrder();
	}

	/** Compares what is to be seen with the list from `index` on. Gives the next index, or -1 when something differs. */
	private compare(object: Object3D, index: number): number {
		if (!object.visible) {
			return index;
		}
		let next = index;
		if ("material" in object) {
			const known = this.listed[next++];
			if (known?.object !== object || !hasSameParts(known)) {
				return -1;
			}
		}
		const { children } = object;
		for (let child = 0; child < children.length && next >= 0; child++) {
			next = this.compare(children[child]!, next);
		}
		return next;
	}

	/** What is see-through comes last, the farthest first. */
	private isInOrder(): boolean {
		const { drawn } = this;
		for (let index = drawn.length - 1; index > 0 && drawn[index - 1]!.material.transparent; index--) {
			const [far, near] = [drawn[index - 1]!.object, drawn[index]!.object];
			const difference = far.userData.depth! - near.userData.depth!; // those that are see-through have one
			if (difference < 0 || (difference === 0 && far.id > near.id)) {
				return false;
			}
		}
		return true;
	}

	private repeat(pass: Pass, inside: Inside): void {
		const { backend: side, info, _nodes: nodes } = inside;
		const { nodeFrame } = nodes;
		const former = nodeFrame.renderId;
		nodeFrame.renderId = ++info.calls;
		info.render.calls++;
		info.render.frameCalls++;
		if (side.trackTimestamp) {
			side.updateTimeStampUID(pass);
		}
		side.beginRender(pass);
		for (let index = 0; index < this.drawn.length; index++) {
			this.drawn[index]!.draw.run(inside);
		}
		side.finishRender(pass);
		nodeFrame.renderId = former;
	}
}

/** The library has one for each target, which it fills anew for the next scene that is drawn there. */
function copyPass(pass: Pass): Pass {
	// With its methods: where edges are smoothed, the library calls one of them.
	return Object.assign(Object.create(Object.getPrototypeOf(pass)), pass, {
		viewportValue: pass.viewportValue.clone(),
		scissorValue: pass.scissorValue.clone(),
		clearColorValue: { ...pass.clearColorValue },
	});
}

function describe(draw: RepeatedDraw, object: ListedMesh): Known {
	const { material, geometry } = object;
	const buffers = Object.values(geometry.attributes) as BufferAttribute[]; // those of meshes aren't mixed
	if (geometry.index) {
		buffers.push(geometry.index);
	}
	return { draw, object, material, materialVersion: material.version, buffers, versions: buffers.map(({ version }) => version) };
}

function hasSameParts({ object, material, materialVersion, buffers, versions }: Known): boolean {
	if (object.material !== material || material.version !== materialVersion) {
		return false;
	}
	const { attributes, index } = object.geometry;
	let count = 0;
	for (const name in attributes) {
		const buffer = attributes[name] as BufferAttribute; // as above
		if (buffer !== buffers[count] || buffer.version !== versions[count]) {
			return false;
		}
		count++;
	}
	if (index && (index !== buffers[count] || index.version !== versions[count++])) {
		return false;
	}
	return count === buffers.length;
}

/** Others may have drawn on the target in another size since, for which it got new ones. */
function hasSameTextures(pass: Pass, target: RenderTarget | null, { _textures: textures }: Inside): boolean {
	if (target) {
		textures.updateRenderTarget(target, 0);
	}
	return target === null || textures.get(target).depthTexture === pass.depthTexture;
}
