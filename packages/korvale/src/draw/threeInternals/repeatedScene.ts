import type { Camera as DrawnCamera, Object3D, RenderTarget } from "three/webgpu";
import type { RenderView } from "../frame/renderView.ts";
import { SeenValues } from "../seenValues.ts";
import { framebufferOf, rememberFramebuffer } from "./framebuffers.ts";
import { internalsOf, type RenderContext, type RendererInternals, type WebGLBackend } from "./internals.ts";
import type { MovedTransform } from "./movedTransform.ts";
import type { MultiDrawMesh } from "./multiDrawMesh.ts";
import { RepeatedDraw } from "./repeatedDraw.ts";

const farthest = Float32Array.of(1);

/**
 * Draws the objects of a scene. From one frame to the next they are mostly the same, and only values have changed: then all
 * draws of the last frame are repeated. Whatever else is new, three.js draws.
 */
export class RepeatedScene {
	/** Of the last frame, in their order. */
	private draws: RepeatedDraw[] = [];
	/** The render pass of the last frame, when it can be repeated. */
	private pass: RenderContext | null = null;
	private target: RenderTarget | null = null;
	/** Of each of its textures. */
	private clearColors: Float32Array[] = [];
	private camera: DrawnCamera | null = null;
	private width = 0;
	private height = 0;
	/** Of the scene, and of the renderer: it has drawn nothing else since. */
	private state = -1;
	private calls = -1;
	/** Of the scene's meshes. */
	private arrangement = -1;
	/** All else that has decided how three.js drew the last frame. */
	private readonly seen = new SeenValues();

	/** Draws the last frame again with the present values. False when more than values has changed. */
	repeat({ context, drawnCamera, width, height }: RenderView): boolean {
		const { pass } = this;
		if (!pass || this.camera !== drawnCamera || this.width !== width || this.height !== height) {
			return false;
		}
		const { renderer } = context.shared;
		const target = renderer.getRenderTarget();
		const internals = internalsOf(renderer);
		// A target that was drawn on in another size has new textures since.
		if (this.target !== target || (target && !framebufferOf(target))) {
			return false;
		}
		const { arrangement } = context.meshes;
		const isSameState = this.state === context.state && this.calls >= 0;
		const isArranged = isSameState && this.arrangement === arrangement;
		const isSteady = isSameState && this.calls === internals.info.calls;
		if (!isArranged && !this.canRepeat()) {
			return false;
		}
		this.state = context.state;
		this.arrangement = arrangement;
		const { movedTransform } = context.shared;
		const canTell = isArranged && isSteady && this.draws.length === 1;
		if (!canTell) {
			movedTransform.forget();
		}
		this.run(pass, internals, isSteady, canTell ? movedTransform : null);
		// Shaders that are compiled between the frames come with uniforms of their own.
		this.calls = context.shared.budget.isPreparing ? -1 : internals.info.calls;
		return true;
	}

	private canRepeat(): boolean {
		return this.seen.areSame() && this.isInOrder();
	}

	/** Lets three.js draw, and records how it does it. */
	draw(view: RenderView): void {
		const { renderer } = view.context.shared;
		const { drawn, drawnCamera, width, height } = view;
		this.target = renderer.getRenderTarget();
		this.camera = drawnCamera;
		this.width = width;
		this.height = height;
		this.calls = -1;
		this.pass = this.record(internalsOf(renderer), () => renderer.render(drawn, drawnCamera));
		this.clearColors = this.pass ? findClearColors(this.pass) : [];
		// Something may still wait for its shader.
		if (this.pass && !this.see(view)) {
			this.pass = null;
		}
	}

	/** Lets three.js draw. Gives the render pass if it can be repeated. */
	private record({ backend }: RendererInternals, render: () => void): RenderContext | null {
		this.draws = [];
		if (!backend.gl) {
			render();
			return null;
		}
		const { beginRender, draw } = backend;
		const passes: RenderContext[] = [];
		let isSimple = true;
		backend.beginRender = (pass) => {
			passes.push(copyPass(pass));
			beginRender.call(backend, pass);
			if (this.target) {
				rememberFramebuffer(backend, this.target);
			}
		};
		backend.draw = (renderObject, info) => {
			draw.call(backend, renderObject, info);
			isSimple &&= RepeatedDraw.canRepeat(renderObject) && "list" in renderObject.object.userData;
			if (isSimple) {
				this.draws.push(new RepeatedDraw(renderObject, backend));
			}
		};
		try {
			render();
		} finally {
			backend.beginRender = beginRender;
			backend.draw = draw;
		}
		const [pass] = passes;
		return isSimple && passes.length === 1 ? pass! : null;
	}

	/** Tells whether all that is visible has been drawn. */
	private see({ context, scene, camera, drawn }: RenderView): boolean {
		const { seen } = this;
		seen.forget();
		seen.see(context.shared.renderer, "autoClear", "autoClearColor");
		seen.see(scene, "clearColor");
		seen.seeWhole(scene.clearColor);
		seen.see(camera, "viewport");
		seen.seeWhole(camera.viewport);
		return this.seeObject(drawn, new Set(this.draws.map(({ renderObject }) => renderObject.object)));
	}

	private seeObject(object: Object3D, known: ReadonlySet<Object3D>): boolean {
		const { seen } = this;
		seen.see(object, "visible", "renderOrder");
		if (!object.visible) {
			return true;
		}
		if ("material" in object) {
			const { material, geometry } = object as MultiDrawMesh;
			seen.see(object, "material", "geometry");
			seen.see(material, "version");
			seen.see(geometry, "index");
			seen.seeWhole(geometry.attributes);
			for (const buffer of [geometry.index, ...Object.values(geometry.attributes)]) {
				if (buffer) {
					seen.see(buffer, "version");
				}
			}
		}
		seen.seeList(object, "children");
		return (!("material" in object) || known.has(object)) && object.children.every((child) => this.seeObject(child, known));
	}

	/** Transparent objects come last, the farthest first. */
	private isInOrder(): boolean {
		const { draws } = this;
		for (let index = draws.length - 1; index > 0 && draws[index - 1]!.renderObject.material.transparent; index--) {
			const far = draws[index - 1]!.renderObject.object as MultiDrawMesh; // nothing else is repeated
			const near = draws[index]!.renderObject.object as MultiDrawMesh;
			const difference = far.userData.depth! - near.userData.depth!; // transparent ones have one
			if (difference < 0 || (difference === 0 && far.id > near.id)) {
				return false;
			}
		}
		return true;
	}

	private run(pass: RenderContext, internals: RendererInternals, isSteady: boolean, movedTransform: MovedTransform | null): void {
		const { backend, info, _nodes: nodes } = internals;
		const { nodeFrame } = nodes;
		const previous = nodeFrame.renderId;
		nodeFrame.renderId = ++info.calls;
		info.render.calls++;
		info.render.frameCalls++;
		if (backend.trackTimestamp) {
			backend.updateTimeStampUID(pass);
		}
		const { draws } = this;
		const { target } = this;
		const isFinished = backend._currentContext === null && !backend.trackTimestamp && (!target || isFinishedAsItIs(target));
		if (isFinished && target && !pass.viewport && !pass.scissor) {
			clearTarget(backend, pass, target, this.clearColors);
		} else if (isFinished && !target && movedTransform) {
			clearAgain(backend, pass);
		} else {
			backend.beginRender(pass);
		}
		if (movedTransform) {
			draws[0]!.runAgain(internals, movedTransform);
		} else {
			for (let index = 0; index < draws.length; index++) {
				draws[index]!.run(internals, isSteady);
			}
		}
		if (isFinished) {
			// The next frame on a canvas mostly begins where this one ends, with the same vertices.
			backend._currentContext = null;
		} else {
			backend.finishRender(pass);
		}
		nodeFrame.renderId = previous;
	}
}

/** Begins a frame on the canvas when nothing else was drawn since the last one: most state is still set as it must be. */
function clearAgain({ gl, state }: WebGLBackend, { clearColor, clearDepth }: RenderContext): void {
	const { FRAMEBUFFER, COLOR_BUFFER_BIT, DEPTH_BUFFER_BIT } = gl!; // nothing is repeated without it
	state.bindFramebuffer(FRAMEBUFFER, null);
	state.setColorMask(true);
	state.setDepthMask(true);
	const parts = (clearColor ? COLOR_BUFFER_BIT : 0) | (clearDepth ? DEPTH_BUFFER_BIT : 0);
	if (parts !== 0) {
		gl!.clear(parts);
	}
}

/** Otherwise it needs mipmaps, or has to be resolved. */
const isFinishedAsItIs = ({ samples, textures }: RenderTarget) => samples === 0 && !textures.some(({ generateMipmaps }) => generateMipmaps);

/** With what three.js clears each texture of a target. */
function findClearColors({ textures, mrt, clearColorValue }: RenderContext): Float32Array[] {
	return (textures ?? []).map(({ name }, index) => {
		const { r, g, b, a } = mrt?.getClearColor(name) ?? (index === 0 ? clearColorValue : { r: 0, g: 0, b: 0, a: 1 });
		return Float32Array.of(r, g, b, a);
	});
}

/** Begins a frame that fills a target. three.js would work out anew which framebuffer that is, and how it is cleared. */
function clearTarget(backend: WebGLBackend, pass: RenderContext, target: RenderTarget, colors: Float32Array[]): void {
	const { gl, state } = backend;
	const { FRAMEBUFFER, COLOR, DEPTH } = gl!; // nothing is repeated without it
	state.bindFramebuffer(FRAMEBUFFER, framebufferOf(target)!); // see `repeat`
	state.viewport(0, 0, target.width, target.height);
	state.setScissorTest(false);
	backend._currentContext = pass;
	if (pass.clearColor) {
		state.setColorMask(true);
		for (let index = 0; index < colors.length; index++) {
			gl!.clearBufferfv(COLOR, index, colors[index]!);
		}
	}
	if (pass.clearDepth) {
		state.setDepthMask(true);
		gl!.clearBufferfv(DEPTH, 0, farthest);
	}
}

/** three.js has one for each target, which it fills anew for the next scene that is drawn there. */
function copyPass(pass: RenderContext): RenderContext {
	// With its methods: with multisampling, three.js calls one of them.
	return Object.assign(Object.create(Object.getPrototypeOf(pass)), pass, {
		viewportValue: pass.viewportValue.clone(),
		scissorValue: pass.scissorValue.clone(),
		clearColorValue: { ...pass.clearColorValue },
	});
}
