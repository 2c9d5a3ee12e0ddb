// On WebGL the library prepares every draw anew, which costs the page ten times what a full-screen pass needs, and a camera
// with all effects has dozens of them. So the library draws each pass once, and from then on it is repeated here: the same
// program, with the present numbers and pictures. What isn't that simple goes on being drawn by the library.

import {
	type DepthTexture,
	type Material,
	type QuadMesh,
	type RenderTarget,
	type Texture,
	Vector2,
	Vector4,
	type WebGPURenderer,
} from "three/webgpu";

/** Numbers or a picture that a program reads. */
interface Binding {
	isUniformBuffer?: true;
	isSampledTexture?: true;
	textureNode: { value: Texture };
	/** Tells whether any number has changed. */
	update(): boolean;
	clearUpdateRanges(): void;
}

/** What the library knows of a drawn object. */
interface Prepared {
	pipeline: object;
	getBindings(): { bindings: Binding[] }[];
	getNodeBuilderState(): { updateAfterNodes: unknown[] };
}

/** The library's WebGL side, as far as it is needed here. All of `state` leaves out what is set already. */
interface WebGLSide {
	gl?: WebGL2RenderingContext;
	get(object: object): { programGPU: WebGLProgram; bufferGPU: WebGLBuffer; textureGPU?: WebGLTexture; glTextureType: number };
	draw(prepared: Prepared, info: unknown): void;
	updateBinding(binding: Binding): void;
	state: {
		currentVAO: WebGLVertexArrayObject;
		currentBoundFramebuffers: Record<number, WebGLFramebuffer>;
		bindFramebuffer(kind: number, framebuffer: WebGLFramebuffer | null): void;
		viewport(x: number, y: number, width: number, height: number): void;
		setScissorTest(isOn: boolean): void;
		bindBufferBase(kind: number, place: number, buffer: WebGLBuffer): void;
		bindTexture(kind: number, texture: WebGLTexture, place: number): void;
		setMaterial(material: Material, isClockwise: boolean, planes: number): void;
		useProgram(program: WebGLProgram): void;
		setVertexState(vertices: WebGLVertexArrayObject): void;
	};
}

/** The library's renderer, as far as it is needed here. */
interface Inside {
	_textures: { get(texture: Texture): { version?: number } };
	_nodes: { nodeFrame: { renderId: number }; updateBefore(prepared: Prepared): void; updateForRender(prepared: Prepared): void };
	info: { calls: number; render: { drawCalls: number } };
}

/** Others are pictures from outside. */
const isDrawnOn = (texture: Texture): boolean => texture.isRenderTargetTexture || (texture as DepthTexture).isDepthTexture;

const size = new Vector2();
const filled = new Vector4();

/** The canvas, when the renderer draws on it, and the camera fills all of it. */
export function isWholeCanvas(renderer: WebGPURenderer): boolean {
	renderer.getSize(size);
	renderer.getViewport(filled);
	const { x, y, z: width, w: height } = filled;
	return renderer.getRenderTarget() === null && x === 0 && y === 0 && width === size.x && height === size.y;
}

/** Of targets into which the library has drawn. */
const framebuffers = new WeakMap<RenderTarget, WebGLFramebuffer>();

function remember(target: RenderTarget, framebuffer: WebGLFramebuffer): void {
	if (framebuffers.has(target)) {
		return;
	}
	framebuffers.set(target, framebuffer);
	const forget = () => {
		framebuffers.delete(target);
		target.removeEventListener("dispose", forget);
	};
	target.addEventListener("dispose", forget);
}

export class RepeatedQuad {
	private prepared: Prepared | null = null;
	private vertices: WebGLVertexArrayObject | null = null;
	private materialVersion = -1;

	constructor(private readonly quad: QuadMesh) {}

	/** Without a target: on the canvas, all of it. Its shaders are others, so each quad is repeated for one of both. */
	render(renderer: WebGPURenderer, target: RenderTarget | null): void {
		const side = renderer.backend as unknown as WebGLSide;
		const former = renderer.getRenderTarget();
		renderer.setRenderTarget(target);
		try {
			if (!side.gl || !this.repeat(renderer as unknown as Inside, side, side.gl, target)) {
				this.renderAnew(renderer, side, target);
			}
		} finally {
			renderer.setRenderTarget(former);
		}
	}

	private renderAnew(renderer: WebGPURenderer, side: WebGLSide, target: RenderTarget | null): void {
		const { draw } = side;
		if (side.gl) {
			side.draw = (prepared, info) => {
				draw.call(side, prepared, info);
				this.prepared = prepared.getNodeBuilderState().updateAfterNodes.length === 0 ? prepared : null;
				this.vertices = side.state.currentVAO;
				if (target) {
					remember(target, side.state.currentBoundFramebuffers[side.gl!.FRAMEBUFFER]!);
				}
			};
		}
		try {
			this.quad.render(renderer);
		} finally {
			side.draw = draw;
		}
		this.materialVersion = (this.quad.material as Material).version;
	}

	/** False when the library must draw: something is new. */
	private repeat(renderer: Inside, side: WebGLSide, gl: WebGL2RenderingContext, target: RenderTarget | null): boolean {
		const { prepared } = this;
		const material = this.quad.material as Material; // a quad has one
		const framebuffer = target ? framebuffers.get(target) : null;
		if (!prepared || framebuffer === undefined || material.version !== this.materialVersion) {
			return false;
		}
		const { state } = side;
		const { info, _nodes: nodes } = renderer;
		// Some numbers are worked out for each draw, such as the size of the target.
		nodes.nodeFrame.renderId = ++info.calls;
		nodes.updateBefore(prepared);
		nodes.updateForRender(prepared);
		let [buffers, textures] = [0, 0];
		for (const { bindings } of prepared.getBindings()) {
			for (const binding of bindings) {
				if (binding.isSampledTexture) {
					const texture = binding.textureNode.value;
					const { textureGPU, glTextureType } = side.get(texture);
					if (!textureGPU || (!isDrawnOn(texture) && renderer._textures.get(texture).version !== texture.version)) {
						return false;
					}
					state.bindTexture(glTextureType, textureGPU, gl.TEXTURE0 + textures++);
				} else if (binding.isUniformBuffer) {
					if (binding.update()) {
						side.updateBinding(binding);
					}
					binding.clearUpdateRanges();
					state.bindBufferBase(gl.UNIFORM_BUFFER, buffers++, side.get(binding).bufferGPU);
				}
			}
		}
		state.bindFramebuffer(gl.FRAMEBUFFER, framebuffer);
		state.viewport(0, 0, target?.width ?? gl.drawingBufferWidth, target?.height ?? gl.drawingBufferHeight);
		state.setScissorTest(false);
		state.setMaterial(material, false, 0);
		state.useProgram(side.get(prepared.pipeline).programGPU);
		state.setVertexState(this.vertices!); // known since it was prepared
		gl.drawArrays(gl.TRIANGLES, 0, 3);
		info.render.drawCalls++;
		return true;
	}
}
