// As render bundles do: on WebGL three.js prepares every draw anew, which costs the page many times what the draw itself does.
// So it draws each object once, and from then on that is repeated here: the same program, with present uniforms and textures.

import type { Mesh, Texture } from "three/webgpu";

import { transformRows } from "../valueTable.ts";
import { type Disposals, disposalsOf } from "./disposals.ts";
import type { Binding, BufferRenderer, GpuTexture, RendererInternals, RenderObject, UpdateNode, WebGLBackend } from "./internals.ts";
import type { MovedTransform } from "./movedTransform.ts";
import type { MultiDrawMesh } from "./multiDrawMesh.ts";
import { needsPart, sendWaitingPart } from "./partialUploads.ts";
import type { ProgramBindings } from "./programBindings.ts";

/** A texture that the program reads, and its state when it was bound last. */
interface BoundTexture {
	/** Its texture unit. */
	readonly unit: number;
	readonly node: { value: Texture };
	texture: Texture | null;
	version: number;
	/** On the GPU. */
	known: GpuTexture | null;
}

/** A uniform buffer that the program reads. */
interface UniformBuffer {
	readonly binding: Binding;
	/** Its binding point, and the key under which three.js keeps that. */
	readonly location: number;
	readonly name: string;
	/** On the GPU. */
	buffer: WebGLBuffer | null;
}

export class RepeatedDraw {
	readonly renderObject: RenderObject;
	private readonly nodes: UpdateNode[];
	/** Those of them that bind the tables of what is drawn. */
	private readonly events: UpdateNode[];
	private readonly uniformBuffers: UniformBuffer[] = [];
	private readonly boundTextures: BoundTexture[] = [];
	private readonly program: WebGLProgram;
	private readonly vertices: WebGLVertexArrayObject;
	private readonly buffers: BufferRenderer;
	private readonly isMirrored: boolean;
	readonly disposals: Disposals;
	/** Their count when buffers and textures were looked up. */
	private lost = -1;

	/** To be made as soon as three.js has drawn. `bindings`: those of the program, if it has its own. */
	constructor(renderObject: RenderObject, backend: WebGLBackend, ownBindings: ProgramBindings | null = null) {
		const { gl, state, bufferRenderer } = backend;
		const { object } = renderObject;
		this.renderObject = renderObject;
		this.nodes = renderObject.getNodeBuilderState().updateNodes.filter(({ isUniformGroup }) => !isUniformGroup);
		this.events = this.nodes.filter(({ eventType }) => eventType !== undefined);
		for (const { bindings } of renderObject.getBindings()) {
			for (const binding of bindings) {
				if (binding.isUniformBuffer) {
					const location = ownBindings?.buffers[this.uniformBuffers.length] ?? this.uniformBuffers.length;
					this.uniformBuffers.push({ binding, location, name: `${gl!.UNIFORM_BUFFER}-${location}`, buffer: null });
				} else if (binding.isSampledTexture) {
					const unit = ownBindings?.textureUnits[this.boundTextures.length] ?? this.boundTextures.length;
					this.boundTextures.push({ unit, node: binding.textureNode, texture: null, version: -1, known: null });
				}
			}
		}
		this.disposals = disposalsOf(backend);
		this.program = state.currentProgram;
		this.vertices = state.currentVAO;
		const { mode, index, type, info } = bufferRenderer;
		this.buffers = { mode, index, type, info };
		this.isMirrored = (object as Mesh).isMesh && object.matrixWorld.determinant() < 0;
	}

	/** Others are drawn in several passes, or render textures of their own first. */
	static canRepeat(renderObject: RenderObject): boolean {
		const { updateBeforeNodes, updateAfterNodes } = renderObject.getNodeBuilderState();
		return updateBeforeNodes.length === 0 && updateAfterNodes.length === 0;
	}

	/** `isSteady`: only tables and textures have changed since the last time. */
	run(internals: RendererInternals, isSteady: boolean): void {
		this.bind(internals, isSteady);
		const { renderObject, buffers, program } = this;
		const { backend } = internals;
		const pass = backend._currentContext;
		if (pass?.mrt && pass.textures && renderObject.material.transparent) {
			// Only colours blend with what is behind.
			backend.state.setMRTBlending(pass.textures, pass.mrt, renderObject.material);
		}
		backend._draw(renderObject.object, buffers, 0, 0, 1, program);
	}

	/**
	 * As `run`, for the only draw of a frame, after which nothing else was drawn: all is still bound, and only a transform or
	 * colour has changed. `movedTransform` may give the program its transform.
	 */
	runAgain(internals: RendererInternals, movedTransform: MovedTransform): void {
		const { renderObject, boundTextures, program } = this;
		const { backend } = internals;
		const object = renderObject.object as MultiDrawMesh; // nothing else is repeated
		object.userData.transforms.bind();
		for (let index = 0; index < boundTextures.length; index++) {
			const bound = boundTextures[index]!;
			const texture = bound.texture!; // as in the last frame
			const isWaiting = texture.version !== bound.version;
			if (isWaiting && !(texture === transformRows.bound && needsPart(texture, bound.known!) && movedTransform.write(program, texture))) {
				movedTransform.forget();
				this.run(internals, true);
				return;
			}
			backend.state.bindTexture(bound.known!.glTextureType, bound.known!.textureGPU!, backend.gl!.TEXTURE0 + bound.unit);
		}
		backend.state.setMaterial(renderObject.material, this.isMirrored, renderObject.hardwareClippingPlanes);
		backend.state.useProgram(program);
		backend.state.setVertexState(this.vertices);
		backend._draw(object, this.buffers, 0, 0, 1, program);
	}

	/** Sets all state but draws nothing. `isLikeLast`: what was drawn last has the same material state. */
	bind({ backend, _nodes: nodeManager, _textures: textures }: RendererInternals, isSteady = false, isLikeLast = false): void {
		const { renderObject, uniformBuffers, boundTextures } = this;
		const { state } = backend;
		const gl = backend.gl!; // as when it was made
		const nodes = isSteady ? this.events : this.nodes;
		if (nodes.length > 0) {
			const frame = nodeManager.getNodeFrameForRender(renderObject);
			for (const node of nodes) {
				node.updateReference(frame);
				node.update(frame);
			}
		}
		const isAllThere = this.lost === this.disposals.count;
		for (let index = 0; index < uniformBuffers.length; index++) {
			const entry = uniformBuffers[index]!;
			const { binding, location, name } = entry;
			if (!isSteady && binding.update()) {
				backend.updateBinding(binding);
				binding.clearUpdateRanges();
			}
			if (!isAllThere) {
				entry.buffer = backend.get(binding).bufferGPU;
			}
			// three.js would put the name together for each call.
			if (state.currentBoundBufferBases[name] !== entry.buffer) {
				state.currentBoundBufferBases[name] = entry.buffer!; // found above, or earlier
				gl.bindBufferBase(gl.UNIFORM_BUFFER, location, entry.buffer);
			}
		}
		// New ones are uploaded first: each upload may bind its texture in place of another one.
		for (let index = 0; index < boundTextures.length; index++) {
			const bound = boundTextures[index]!;
			const { value } = bound.node;
			const isSame = value === bound.texture && value.version === bound.version;
			if (isSame && isAllThere) {
				continue;
			}
			let known = backend.get(value);
			if (!isSame || !known.textureGPU) {
				const isPartEnough = needsPart(value, known);
				if (!isPartEnough) {
					textures.updateTexture(value);
					known = backend.get(value);
				}
				bound.texture = value;
				bound.version = isPartEnough ? -1 : value.version;
			}
			bound.known = known;
		}
		this.lost = this.disposals.count;
		for (let index = 0; index < boundTextures.length; index++) {
			const bound = boundTextures[index]!;
			const { unit, texture, known } = bound;
			state.bindTexture(known!.glTextureType, known!.textureGPU!, gl.TEXTURE0 + unit); // found above
			const isWaiting = texture!.version !== bound.version;
			// It may be bound to two units.
			const isPartWaiting = isWaiting && needsPart(texture!, known!);
			if (isWaiting) {
				bound.version = texture!.version;
			}
			if (isPartWaiting) {
				state.activeTexture(gl.TEXTURE0 + unit);
				sendWaitingPart(backend, texture!, known!);
				texture!.clearUpdateRanges();
				textures.get(texture!).version = texture!.version;
			}
		}
		if (!isLikeLast) {
			state.setMaterial(renderObject.material, this.isMirrored, renderObject.hardwareClippingPlanes);
		}
		state.useProgram(this.program);
		state.setVertexState(this.vertices);
	}
}
