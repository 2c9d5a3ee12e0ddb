// As render bundles do: on WebGL three.js prepares every draw anew, which costs the page many times what the draw itself does.
// So it draws each object once, and from then on that is repeated here: the same program, with present uniforms and textures.

import type { Mesh, Texture } from "three/webgpu";

import { transformRows } from "../valueTable.ts";
import { type Disposals, disposalsOf } from "./disposals.ts";
import type { Binding, Buffers, ChangingNode, KnownTexture, Prepared, RendererInternals, WebGLSide } from "./internals.ts";
import type { MovedTransform } from "./movedTransform.ts";
import type { MultiDrawMesh } from "./multiDrawMesh.ts";
import { needsPart, sendWaitingPart } from "./partialUploads.ts";
import type { ProgramBindings } from "./programBindings.ts";

/** A texture that the program reads, and its state when it was bound last. */
interface Reading {
	/** Its texture unit. */
	readonly unit: number;
	readonly node: { value: Texture };
	texture: Texture | null;
	version: number;
	/** On the GPU. */
	known: KnownTexture | null;
}

/** A uniform buffer that the program reads. */
interface Numbers {
	readonly binding: Binding;
	/** Its binding point, and the key under which three.js keeps that. */
	readonly location: number;
	readonly name: string;
	/** On the GPU. */
	buffer: WebGLBuffer | null;
}

export class RepeatedDraw {
	readonly prepared: Prepared;
	private readonly nodes: ChangingNode[];
	/** Those of them that bind the tables of what is drawn. */
	private readonly events: ChangingNode[];
	private readonly numbers: Numbers[] = [];
	private readonly readings: Reading[] = [];
	private readonly program: WebGLProgram;
	private readonly vertices: WebGLVertexArrayObject;
	private readonly buffers: Buffers;
	private readonly isMirrored: boolean;
	readonly disposals: Disposals;
	/** Their count when buffers and textures were looked up. */
	private lost = -1;

	/** To be made as soon as three.js has drawn. `bindings`: those of the program, if it has its own. */
	constructor(prepared: Prepared, side: WebGLSide, places: ProgramBindings | null = null) {
		const { gl, state, bufferRenderer } = side;
		const { object } = prepared;
		this.prepared = prepared;
		this.nodes = prepared.getNodeBuilderState().updateNodes.filter(({ isUniformGroup }) => !isUniformGroup);
		this.events = this.nodes.filter(({ eventType }) => eventType !== undefined);
		for (const { bindings } of prepared.getBindings()) {
			for (const binding of bindings) {
				if (binding.isUniformBuffer) {
					const location = places?.numbers[this.numbers.length] ?? this.numbers.length;
					this.numbers.push({ binding, location, name: `${gl!.UNIFORM_BUFFER}-${location}`, buffer: null });
				} else if (binding.isSampledTexture) {
					const unit = places?.textureUnits[this.readings.length] ?? this.readings.length;
					this.readings.push({ unit, node: binding.textureNode, texture: null, version: -1, known: null });
				}
			}
		}
		this.disposals = disposalsOf(side);
		this.program = state.currentProgram;
		this.vertices = state.currentVAO;
		const { mode, index, type, info } = bufferRenderer;
		this.buffers = { mode, index, type, info };
		this.isMirrored = (object as Mesh).isMesh && object.matrixWorld.determinant() < 0;
	}

	/** Others are drawn in several passes, or render textures of their own first. */
	static canRepeat(prepared: Prepared): boolean {
		const { updateBeforeNodes, updateAfterNodes } = prepared.getNodeBuilderState();
		return updateBeforeNodes.length === 0 && updateAfterNodes.length === 0;
	}

	/** `isSteady`: only tables and textures have changed since the last time. */
	run(inside: RendererInternals, isSteady: boolean): void {
		this.bind(inside, isSteady);
		const { prepared, buffers, program } = this;
		const { backend: side } = inside;
		const pass = side._currentContext;
		if (pass?.mrt && pass.textures && prepared.material.transparent) {
			// Only colours blend with what is behind.
			side.state.setMRTBlending(pass.textures, pass.mrt, prepared.material);
		}
		side._draw(prepared.object, buffers, 0, 0, 1, program);
	}

	/**
	 * As `run`, for the only draw of a frame, after which nothing else was drawn: all is still bound, and only a transform or
	 * colour has changed. `movedTransform` may give the program its transform.
	 */
	runAgain(inside: RendererInternals, movedTransform: MovedTransform): void {
		const { prepared, readings, program } = this;
		const { backend: side } = inside;
		const object = prepared.object as MultiDrawMesh; // nothing else is repeated
		object.userData.transforms.show();
		for (let index = 0; index < readings.length; index++) {
			const reading = readings[index]!;
			const texture = reading.texture!; // as in the last frame
			const isWaiting = texture.version !== reading.version;
			if (isWaiting && !(texture === transformRows.shown && needsPart(texture, reading.known!) && movedTransform.tell(program, texture))) {
				movedTransform.forget();
				this.run(inside, true);
				return;
			}
			side.state.bindTexture(reading.known!.glTextureType, reading.known!.textureGPU!, side.gl!.TEXTURE0 + reading.unit);
		}
		side.state.setMaterial(prepared.material, this.isMirrored, prepared.hardwareClippingPlanes);
		side.state.useProgram(program);
		side.state.setVertexState(this.vertices);
		side._draw(object, this.buffers, 0, 0, 1, program);
	}

	/** Sets all state but draws nothing. `isLikeLast`: what was drawn last has the same material state. */
	bind({ backend: side, _nodes: library, _textures: textures }: RendererInternals, isSteady = false, isLikeLast = false): void {
		const { prepared, numbers, readings } = this;
		const { state } = side;
		const gl = side.gl!; // as when it was made
		const nodes = isSteady ? this.events : this.nodes;
		if (nodes.length > 0) {
			const frame = library.getNodeFrameForRender(prepared);
			for (const node of nodes) {
				node.updateReference(frame);
				node.update(frame);
			}
		}
		const isAllThere = this.lost === this.disposals.count;
		for (let index = 0; index < numbers.length; index++) {
			const entry = numbers[index]!;
			const { binding, location, name } = entry;
			if (!isSteady && binding.update()) {
				side.updateBinding(binding);
				binding.clearUpdateRanges();
			}
			if (!isAllThere) {
				entry.buffer = side.get(binding).bufferGPU;
			}
			// three.js would put the name together for each call.
			if (state.currentBoundBufferBases[name] !== entry.buffer) {
				state.currentBoundBufferBases[name] = entry.buffer!; // found above, or earlier
				gl.bindBufferBase(gl.UNIFORM_BUFFER, location, entry.buffer);
			}
		}
		// New ones are uploaded first: each upload may bind its texture in place of another one.
		for (let index = 0; index < readings.length; index++) {
			const reading = readings[index]!;
			const { value } = reading.node;
			const isSame = value === reading.texture && value.version === reading.version;
			if (isSame && isAllThere) {
				continue;
			}
			let known = side.get(value);
			if (!isSame || !known.textureGPU) {
				const isPartEnough = needsPart(value, known);
				if (!isPartEnough) {
					textures.updateTexture(value);
					known = side.get(value);
				}
				reading.texture = value;
				reading.version = isPartEnough ? -1 : value.version;
			}
			reading.known = known;
		}
		this.lost = this.disposals.count;
		for (let index = 0; index < readings.length; index++) {
			const reading = readings[index]!;
			const { unit, texture, known } = reading;
			state.bindTexture(known!.glTextureType, known!.textureGPU!, gl.TEXTURE0 + unit); // found above
			const isWaiting = texture!.version !== reading.version;
			// It may be bound to two units.
			const isPartWaiting = isWaiting && needsPart(texture!, known!);
			if (isWaiting) {
				reading.version = texture!.version;
			}
			if (isPartWaiting) {
				state.activeTexture(gl.TEXTURE0 + unit);
				sendWaitingPart(side, texture!, known!);
				texture!.clearUpdateRanges();
				textures.get(texture!).version = texture!.version;
			}
		}
		if (!isLikeLast) {
			state.setMaterial(prepared.material, this.isMirrored, prepared.hardwareClippingPlanes);
		}
		state.useProgram(this.program);
		state.setVertexState(this.vertices);
	}
}
