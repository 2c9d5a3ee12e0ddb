// On WebGL the library prepares every draw anew, which costs the page many times what the draw itself does. So it draws
// each thing once, and from then on that is repeated here: the same program, with the present numbers and pictures.

import type { Material, Mesh, Object3D, RenderTarget, Texture, Vector4, WebGPURenderer } from "three/webgpu";

import { placeRows } from "./parameters.ts";
import type { ListedMesh } from "./scene/listedMesh.ts";
import type { MovedPlace } from "./scene/movedPlace.ts";
import { type KnownTexture, needsPart, sendWaitingPart } from "./textures/partialUploads.ts";

/** Numbers or a picture that a program reads. */
interface Binding {
	isUniformBuffer?: true;
	isSampledTexture?: true;
	textureNode: { value: Texture };
	/** Tells whether any number has changed. */
	update(): boolean;
	clearUpdateRanges(): void;
}

/** Works out a number for the program, or lets it read other tables. */
interface ChangingNode {
	isUniformGroup?: true;
	/** It works out nothing, but lets somebody else do something. */
	eventType?: string;
	updateReference(frame: object): unknown;
	update(frame: object): void;
}

/** What the library knows of a drawn object. */
export interface Prepared {
	readonly object: Object3D;
	readonly material: Material;
	readonly hardwareClippingPlanes: number;
	getBindings(): { bindings: Binding[] }[];
	getNodeBuilderState(): { updateNodes: ChangingNode[]; updateBeforeNodes: unknown[]; updateAfterNodes: unknown[] };
}

/** How the library calls for triangles. */
interface Buffers {
	mode: number;
	index: number;
	type: number;
	info: object;
}

/** What the library knows of a picture while it draws it. */
export interface Pass {
	/** Says what each texture gets where there are several. */
	mrt: object | null;
	depthTexture: Texture | null;
	/** Null: the canvas itself. */
	textures: Texture[] | null;
	/** Parts of the target. */
	viewportValue: Vector4;
	scissorValue: Vector4;
	clearColorValue: { r: number; g: number; b: number; a: number };
	clearColor: boolean;
	clearDepth: boolean;
}

/** The library's WebGL side, as far as it is needed here. All of `state` leaves out what is set already. */
export interface WebGLSide {
	gl?: WebGL2RenderingContext;
	bufferRenderer: Buffers;
	get(object: object): KnownTexture & { bufferGPU: WebGLBuffer };
	/** Some cards tell how long they take. */
	trackTimestamp: boolean;
	updateTimeStampUID(pass: Pass): void;
	/** The picture that is being drawn. */
	_currentContext: Pass | null;
	beginRender(pass: Pass): void;
	finishRender(pass: Pass): void;
	draw(prepared: Prepared, info: unknown): void;
	/** With it goes the program. */
	destroyPipeline(pipeline: object): void;
	_draw(object: Object3D, buffers: Buffers, first: number, count: number, copies: number, program: WebGLProgram): void;
	updateBinding(binding: Binding): void;
	state: {
		currentBoundBufferBases: Record<string, WebGLBuffer>;
		currentProgram: WebGLProgram;
		currentVAO: WebGLVertexArrayObject;
		currentBoundFramebuffers: Record<number, WebGLFramebuffer>;
		bindFramebuffer(kind: number, framebuffer: WebGLFramebuffer | null): void;
		viewport(x: number, y: number, width: number, height: number): void;
		setScissorTest(isOn: boolean): void;
		bindBufferBase(kind: number, place: number, buffer: WebGLBuffer): void;
		currentBoundTextures: Record<number, { texture?: WebGLTexture } | undefined>;
		activeTexture(place: number): void;
		bindTexture(kind: number, texture: WebGLTexture, place?: number): void;
		pixelStorei(name: number, value: boolean): void;
		setColorMask(isOn: boolean): void;
		setDepthMask(isOn: boolean): void;
		setMaterial(material: Material, isClockwise: boolean, planes: number): void;
		useProgram(program: WebGLProgram): void;
		setVertexState(vertices: WebGLVertexArrayObject): void;
	};
}

/** The library's renderer, as far as it is needed here. */
export interface Inside {
	backend: WebGLSide;
	_textures: {
		get(target: RenderTarget): { depthTexture: Texture | null };
		get(texture: Texture): { version: number };
		updateTexture(texture: Texture): void;
		updateRenderTarget(target: RenderTarget, level: number): void;
	};
	_nodes: { nodeFrame: { renderId: number }; getNodeFrameForRender(prepared: Prepared): object; updateBefore(prepared: Prepared): void };
	info: { calls: number; render: { calls: number; frameCalls: number; drawCalls: number } };
}

export const insideOf = (renderer: WebGPURenderer): Inside => renderer as unknown as Inside;

/** A picture that the program reads, and what it showed last. */
interface Reading {
	readonly node: { value: Texture };
	texture: Texture | null;
	version: number;
	/** On the graphics card. */
	known: KnownTexture | null;
}

export class RepeatedDraw {
	readonly prepared: Prepared;
	private readonly nodes: ChangingNode[];
	/** Those of them that let the program read the tables of what is drawn. */
	private readonly events: ChangingNode[];
	private readonly numbers: { binding: Binding; place: string }[] = [];
	private readonly readings: Reading[] = [];
	private readonly program: WebGLProgram;
	private readonly vertices: WebGLVertexArrayObject;
	private readonly buffers: Buffers;
	private readonly isMirrored: boolean;

	/** To be made as soon as the library has drawn. */
	constructor(prepared: Prepared, { gl, state, bufferRenderer }: WebGLSide) {
		const { object } = prepared;
		this.prepared = prepared;
		this.nodes = prepared.getNodeBuilderState().updateNodes.filter(({ isUniformGroup }) => !isUniformGroup);
		this.events = this.nodes.filter(({ eventType }) => eventType !== undefined);
		for (const { bindings } of prepared.getBindings()) {
			for (const binding of bindings) {
				if (binding.isUniformBuffer) {
					this.numbers.push({ binding, place: `${gl!.UNIFORM_BUFFER}-${this.numbers.length}` });
				} else if (binding.isSampledTexture) {
					this.readings.push({ node: binding.textureNode, texture: null, version: -1, known: null });
				}
			}
		}
		this.program = state.currentProgram;
		this.vertices = state.currentVAO;
		const { mode, index, type, info } = bufferRenderer;
		this.buffers = { mode, index, type, info };
		this.isMirrored = (object as Mesh).isMesh && object.matrixWorld.determinant() < 0;
	}

	/** Others are drawn in several passes, or into pictures that they themselves ask for. */
	static canRepeat(prepared: Prepared): boolean {
		const { updateBeforeNodes, updateAfterNodes } = prepared.getNodeBuilderState();
		return updateBeforeNodes.length === 0 && updateAfterNodes.length === 0;
	}

	/** `isSteady`: only tables and pictures have changed since the last time. */
	run(inside: Inside, isSteady: boolean): void {
		this.bind(inside, isSteady);
		const { prepared, buffers, program } = this;
		inside.backend._draw(prepared.object, buffers, 0, 0, 1, program);
	}

	/**
	 * As `run`, for the only draw of a picture, after which nothing else was drawn: all is in its place but the numbers of what
	 * has moved or changed its colour. The program may learn from `movedPlace` where something is.
	 */
	runAgain(inside: Inside, movedPlace: MovedPlace): void {
		const { prepared, readings, program } = this;
		const { backend: side } = inside;
		const object = prepared.object as ListedMesh; // nothing else is repeated
		object.userData.places.show();
		for (let place = 0; place < readings.length; place++) {
			const reading = readings[place]!;
			const texture = reading.texture!; // as in the last picture
			const isWaiting = texture.version !== reading.version;
			if (isWaiting && !(texture === placeRows.shown && needsPart(texture, reading.known!) && movedPlace.tell(program, texture))) {
				movedPlace.forget();
				this.run(inside, true);
				return;
			}
			side.state.bindTexture(reading.known!.glTextureType, reading.known!.textureGPU!, side.gl!.TEXTURE0 + place);
		}
		side.state.setMaterial(prepared.material, this.isMirrored, prepared.hardwareClippingPlanes);
		side.state.useProgram(program);
		side.state.setVertexState(this.vertices);
		side._draw(object, this.buffers, 0, 0, 1, program);
	}

	/** Only the call for triangles is missing then. */
	bind({ backend: side, _nodes: library, _textures: textures }: Inside, isSteady = false): void {
		const { prepared, numbers, readings } = this;
		const { state } = side;
		const gl = side.gl!; // as when it was made
		const frame = library.getNodeFrameForRender(prepared);
		for (const node of isSteady ? this.events : this.nodes) {
			node.updateReference(frame);
			node.update(frame);
		}
		for (let place = 0; place < numbers.length; place++) {
			const { binding, place: name } = numbers[place]!;
			if (!isSteady && binding.update()) {
				side.updateBinding(binding);
				binding.clearUpdateRanges();
			}
			const { bufferGPU } = side.get(binding);
			// Asked first: the library puts a name together for each call.
			if (state.currentBoundBufferBases[name] !== bufferGPU) {
				state.bindBufferBase(gl.UNIFORM_BUFFER, place, bufferGPU);
			}
		}
		// New ones come to the graphics card first: on its way, each takes the place of another one there.
		for (let place = 0; place < readings.length; place++) {
			const reading = readings[place]!;
			const { value } = reading.node;
			let known = side.get(value);
			if (value !== reading.texture || value.version !== reading.version || !known.textureGPU) {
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
		for (let place = 0; place < readings.length; place++) {
			const reading = readings[place]!;
			const { texture, known } = reading;
			state.bindTexture(known!.glTextureType, known!.textureGPU!, gl.TEXTURE0 + place); // found above
			const isWaiting = texture!.version !== reading.version;
			// It may be read at two places.
			const isPartWaiting = isWaiting && needsPart(texture!, known!);
			if (isWaiting) {
				reading.version = texture!.version;
			}
			if (isPartWaiting) {
				state.activeTexture(gl.TEXTURE0 + place);
				sendWaitingPart(side, texture!, known!);
				texture!.clearUpdateRanges();
				textures.get(texture!).version = texture!.version;
			}
		}
		state.setMaterial(prepared.material, this.isMirrored, prepared.hardwareClippingPlanes);
		state.useProgram(this.program);
		state.setVertexState(this.vertices);
	}
}
