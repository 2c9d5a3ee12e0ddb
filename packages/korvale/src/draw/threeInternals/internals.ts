// The drawing library keeps some of its parts to itself, and what pictures cost hangs on them. All that reads or replaces
// such parts lies in this folder, and each of them is described here, once. Another version of the library may lack them:
// so it is installed to the digit, here and in games, and the test beside this file names whatever the installed one lacks.

import type { Material, Node, NodeBuilder, Object3D, Texture, Vector4, WebGPURenderer } from "three/webgpu";

/** The renderer, with both sides that it may have. */
export interface RendererInternals {
	backend: WebGLSide & WebGPUSide;
	_animation: { setContext(context: Pick<Window, "requestAnimationFrame" | "cancelAnimationFrame">): void };
	_nodes: {
		nodeFrame: { frameId: number; renderId: number };
		getNodeFrameForRender(prepared: Prepared): object;
		updateBefore(prepared: Prepared): void;
	};
	_textures: {
		get(texture: Texture): { version: number };
		updateTexture(texture: Texture): void;
	};
	_pipelines: { isReady(prepared: { pipeline: object }): boolean };
	/** Of shaders that are built beside frames. What one part of the work has is copied into those that follow from it. */
	_precompilationState: object | null;
	_beginPreCompile(work: object): void;
	_finishPreCompile(): void;
	info: { reset(): void; calls: number; frame: number; render: { calls: number; frameCalls: number; drawCalls: number } };
}

export interface WebGPUSide {
	/** Only there with WebGPU. */
	device?: {
		limits: { maxTextureDimension2D: number };
		features: { has(name: string): boolean };
		adapterInfo?: { architecture: string };
	};
	/** Some cards tell how long they take. */
	trackTimestamp: boolean;
}

/** Of all that follows, only `gl` may be asked for where WebGPU draws. */
export interface WebGLSide {
	gl?: WebGL2RenderingContext;
	state: WebGLSettings;
	extensions: { get(name: string): object | null };
	textureUtils: { updateTexture(texture: Texture, options: unknown): void };
	bufferRenderer: Buffers;
	/** What the graphics card has of something. */
	get(object: object): KnownTexture & { bufferGPU: WebGLBuffer; programGPU: WebGLProgram };
	/** With all that is known of it. */
	delete(object: object): void;
	trackTimestamp: boolean;
	updateTimeStampUID(pass: RenderContext): void;
	/** The picture that is being drawn. */
	_currentContext: RenderContext | null;
	beginRender(pass: RenderContext): void;
	finishRender(pass: RenderContext): void;
	beginCompute(group: unknown): void;
	draw(prepared: Prepared, info: unknown): void;
	_draw(object: Object3D, buffers: Buffers, first: number, count: number, copies: number, program: WebGLProgram): void;
	updateBinding(binding: Binding): void;
	_completeCompile(prepared: object, pipeline: object): void;
	/** With it goes the program. */
	destroyPipeline(pipeline: object): void;
}

/** All of them leave out what is set already. */
export interface WebGLSettings {
	currentBoundBufferBases: Record<string, WebGLBuffer>;
	currentBoundFramebuffers: Record<number, WebGLFramebuffer>;
	currentBoundTextures: Record<number, { texture?: WebGLTexture } | undefined>;
	currentProgram: WebGLProgram;
	currentVAO: WebGLVertexArrayObject;
	bindFramebuffer(kind: number, framebuffer: WebGLFramebuffer | null): void;
	bindTexture(kind: number, texture: WebGLTexture, unit?: number): void;
	activeTexture(unit: number): void;
	pixelStorei(name: number, value: boolean): void;
	viewport(x: number, y: number, width: number, height: number): void;
	setScissorTest(isOn: boolean): void;
	setColorMask(isOn: boolean): void;
	setDepthMask(isOn: boolean): void;
	setMaterial(material: Material, isClockwise: boolean, planes: number): void;
	/** After `setMaterial`, where several textures are drawn to. */
	setMRTBlending(textures: Texture[], mrt: object, material: Material): void;
	setVertexState(vertices: WebGLVertexArrayObject): void;
	useProgram(program: WebGLProgram): void;
}

/** How triangles are called for. */
export interface Buffers {
	mode: number;
	index: number;
	type: number;
	info: { update(object: object, count: number, copies: number): void };
}

/** A texture as the graphics card has it. */
export interface KnownTexture {
	textureGPU?: WebGLTexture;
	glTextureType: number;
	glFormat: number;
	glType: number;
}

interface ClearColor {
	r: number;
	g: number;
	b: number;
	a: number;
}

/** A picture while it is drawn. */
export interface RenderContext {
	/** Says what each texture gets where there are several. */
	mrt: { getClearColor(name: string): ClearColor | null } | null;
	/** Null: the canvas itself. */
	textures: Texture[] | null;
	/** Parts of the target. */
	viewportValue: Vector4;
	scissorValue: Vector4;
	/** Whether it keeps to a part of the target. */
	viewport: boolean;
	scissor: boolean;
	clearColorValue: ClearColor;
	clearColor: boolean;
	clearDepth: boolean;
}

/** A drawn object. */
export interface Prepared {
	readonly object: Object3D;
	readonly material: Material;
	readonly hardwareClippingPlanes: number;
	readonly pipeline: object;
	getBindings(): { bindings: Binding[] }[];
	getNodeBuilderState(): { updateNodes: ChangingNode[]; updateBeforeNodes: unknown[]; updateAfterNodes: unknown[] };
}

/** Numbers or a picture that a program reads. */
export interface Binding {
	/** In the shader. */
	readonly name: string;
	isUniformBuffer?: true;
	isSampledTexture?: true;
	textureNode: { value: Texture };
	/** Tells whether any number has changed. */
	update(): boolean;
	clearUpdateRanges(): void;
}

/** Works out a number for the program, or lets it read other tables. */
export interface ChangingNode {
	isUniformGroup?: true;
	/** It works out nothing, but lets somebody else do something. */
	eventType?: string;
	updateReference(frame: object): unknown;
	update(frame: object): void;
}

/** What a batch says of itself: many draws with one call. */
export interface Batch {
	isBatchedMesh: true;
	_matricesTexture: object;
	_indirectTexture: object;
	_colorsTexture: object | null;
	readonly _mergedDrawStarts: Int32Array;
	readonly _mergedDrawCounts: Int32Array;
	readonly _mergedDrawInstanceCounts: Int32Array;
	readonly _mergedDrawCount: number;
	readonly _multiDrawBytesPerElement: number;
}

/** Reads a texture in a shader. */
export interface TextureNodeInternals {
	setupUV(builder: NodeBuilder, coordinates: Node): Node;
}

/** Numbers that a program on the card works out. */
export interface ComputedList {
	/** With WebGL: the copy that is read. */
	pbo?: Texture;
}

/** Builds one shader. */
export interface BuilderDetails {
	renderer: WebGPURenderer;
	/** Pictures that were drawn begin with their lowest row, as they do with WebGL. */
	isFlipY(): boolean;
	isAvailable(name: string): boolean;
	/** Null where all copies of a call are counted on. */
	getDrawIndex(): string | null;
}

/** What shaders call the number of a draw within its batch, where the card doesn't tell it. */
export const drawNumber = "nodeUniformDrawId";

export const internalsOf = (renderer: WebGPURenderer): RendererInternals => renderer as unknown as RendererInternals;

export const detailsOf = (builder: NodeBuilder): BuilderDetails => builder as unknown as BuilderDetails;

export const usesWebGL = (renderer: WebGPURenderer): boolean => "gl" in renderer.backend;
