// three.js keeps some of its parts private, and the cost of a frame depends on them. All that reads or replaces such parts
// lies in this folder, and each of them is described here, once. Another version may lack them: so it is pinned to an exact
// version, here and in games, and the test beside this file names whatever the installed one lacks.

import type { Material, Node, NodeBuilder, Object3D, Texture, Vector4, WebGPURenderer } from "three/webgpu";

/** The renderer, with both backends that it may have. */
export interface RendererInternals {
	backend: WebGLBackend & WebGPUBackend;
	_animation: { setContext(context: Pick<Window, "requestAnimationFrame" | "cancelAnimationFrame">): void };
	_nodes: {
		nodeFrame: { frameId: number; renderId: number };
		getNodeFrameForRender(renderObject: RenderObject): object;
		updateBefore(renderObject: RenderObject): void;
	};
	_textures: {
		get(texture: Texture): { version: number };
		updateTexture(texture: Texture): void;
	};
	_pipelines: { isReady(prepared: { pipeline: object }): boolean };
	/** Of shaders that are compiled between frames. Its fields are copied into the jobs that follow from it. */
	_precompilationState: object | null;
	_beginPreCompile(work: object): void;
	_finishPreCompile(): void;
	info: { reset(): void; calls: number; frame: number; render: { calls: number; frameCalls: number; drawCalls: number } };
}

export interface WebGPUBackend {
	/** Only there with WebGPU. */
	device?: {
		limits: { maxTextureDimension2D: number };
		features: { has(name: string): boolean };
		adapterInfo?: { architecture: string };
	};
	/** Some GPUs tell how long they take. */
	trackTimestamp: boolean;
}

/** Of all that follows, only `gl` may be read where WebGPU draws. */
export interface WebGLBackend {
	gl?: WebGL2RenderingContext;
	state: WebGLState;
	extensions: { get(name: string): object | null };
	textureUtils: {
		updateTexture(texture: Texture, options: unknown): void;
		copyBufferToTexture(buffer: WebGLBuffer, texture: Texture): void;
	};
	bufferRenderer: BufferRenderer;
	/** The GPU objects of something. */
	get(object: object): GpuTexture & { bufferGPU: WebGLBuffer; programGPU: WebGLProgram };
	/** Frees them, and forgets what is known of it. */
	delete(object: object): void;
	trackTimestamp: boolean;
	updateTimeStampUID(pass: RenderContext): void;
	/** The render pass that is being drawn. */
	_currentContext: RenderContext | null;
	beginRender(pass: RenderContext): void;
	finishRender(pass: RenderContext): void;
	beginCompute(group: unknown): void;
	draw(renderObject: RenderObject, info: unknown): void;
	_draw(object: Object3D, buffers: BufferRenderer, first: number, count: number, instanceCount: number, program: WebGLProgram): void;
	updateBinding(binding: Binding): void;
	_completeCompile(prepared: object, pipeline: object): void;
	/** Deletes the program too. */
	destroyPipeline(pipeline: object): void;
}

/** The WebGL state. All setters leave out what is set already. */
export interface WebGLState {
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

/** The arguments of draw calls. */
export interface BufferRenderer {
	mode: number;
	index: number;
	type: number;
	info: { update(object: object, count: number, instanceCount: number): void };
}

/** A texture on the GPU. */
export interface GpuTexture {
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

/** A render pass. */
export interface RenderContext {
	/** The outputs of several targets at once. */
	mrt: { getClearColor(name: string): ClearColor | null } | null;
	/** Null: the canvas itself. */
	textures: Texture[] | null;
	/** In pixels of the target. */
	viewportValue: Vector4;
	scissorValue: Vector4;
	/** Whether it keeps to a part of the target. */
	viewport: boolean;
	scissor: boolean;
	clearColorValue: ClearColor;
	clearColor: boolean;
	clearDepth: boolean;
}

/** A drawn object, as three.js has prepared it. */
export interface RenderObject {
	readonly object: Object3D;
	readonly material: Material;
	readonly hardwareClippingPlanes: number;
	readonly pipeline: object;
	getBindings(): { bindings: Binding[] }[];
	getNodeBuilderState(): { updateNodes: UpdateNode[]; updateBeforeNodes: unknown[]; updateAfterNodes: unknown[] };
}

/** A uniform buffer or texture of a program. */
export interface Binding {
	/** In the shader. */
	readonly name: string;
	isUniformBuffer?: true;
	isSampledTexture?: true;
	textureNode: { value: Texture };
	/** Tells whether any value has changed. */
	update(): boolean;
	clearUpdateRanges(): void;
}

/** A node that updates a uniform, or binds other tables. */
export interface UpdateNode {
	isUniformGroup?: true;
	/** Set for nodes without a uniform, which only call a function. */
	eventType?: string;
	updateReference(frame: object): unknown;
	update(frame: object): void;
}

/** What a batched mesh says of itself: many draws with one call. */
export interface BatchedMeshInternals {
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

/** A storage buffer that a compute shader writes. */
export interface StorageBufferInternals {
	/** With WebGL: the texture that other shaders read. */
	pbo?: Texture;
}

/** Builds one shader. */
export interface BuilderDetails {
	renderer: WebGPURenderer;
	/** Rendered textures begin with their lowest row, as they do with WebGL. */
	isFlipY(): boolean;
	isAvailable(name: string): boolean;
	/** Null where instances are counted over a whole multi-draw. */
	getDrawIndex(): string | null;
}

/** The uniform with the index of a draw within its batch, where there is no extension for it. */
export const drawIdUniform = "nodeUniformDrawId";

export const internalsOf = (renderer: WebGPURenderer): RendererInternals => renderer as unknown as RendererInternals;

export const detailsOf = (builder: NodeBuilder): BuilderDetails => builder as unknown as BuilderDetails;

export const usesWebGL = (renderer: WebGPURenderer): boolean => "gl" in renderer.backend;
