/*
 * Draws one batched mesh with three.js on a pretended WebGL context, then checks by name that the
 * private parts described in `internals.ts` are there. `drawBatch` has to finish first, as render
 * passes, bindings and shader texts come into being only while three.js draws. It gathers them by
 * wrapping methods of the backend, and the test hands them to `look` kind by kind. `look` adds
 * absent names to one shared list, which is compared at the very end, so a single failure names
 * everything that is gone.
 */
import {
	BatchedMesh,
	BoxGeometry,
	DataTexture,
	MeshBasicNodeMaterial,
	type NodeBuilder,
	type Object3D,
	PerspectiveCamera,
	Scene,
	StorageBufferAttribute,
	TextureNode,
	WebGPURenderer,
} from "three/webgpu";
import { expect, test, vi } from "vitest";
import { asNode, tsl } from "../tsl.ts";
import {
	type BatchedMeshInternals,
	type Binding,
	type BufferRenderer,
	type BuilderDetails,
	drawIdUniform,
	type GpuTexture,
	internalsOf,
	type RenderContext,
	type RendererInternals,
	type RenderObject,
	type StorageBufferInternals,
	type TextureNodeInternals,
	type UpdateNode,
	type WebGLBackend,
	type WebGLState,
	type WebGPUBackend,
} from "./internals.ts";

/** Takes every call for granted and draws nothing. */
function pretendWebGL(shaders: string[]): WebGL2RenderingContext {
	const canvas = { width: 8, height: 8, style: {}, addEventListener: () => {}, removeEventListener: () => {} };
	// Only what needs a particular answer stands here; any other lower-case name falls through to
	// the general answer of the proxy.
	const answers: Record<string, unknown> = {
		canvas,
		drawingBufferWidth: 8,
		drawingBufferHeight: 8,
		getParameter: () => 16,
		getProgramParameter: () => true,
		getShaderParameter: () => true,
		getContextAttributes: () => ({}),
		// Without extensions there is no multi-draw either, so the shader has to take the draw
		// index from a uniform. The last check of the test depends on this.
		getExtension: () => null,
		getSupportedExtensions: () => [],
		isContextLost: () => false,
		shaderSource: (_shader: object, text: string) => shaders.push(text),
	};
	// Constants get numbers in the order in which they are first asked for: the first becomes 0,
	// the second 1, and a repeated name finds its old number. Different names thus stay different.
	const constants: string[] = [];
	const answer = (_target: object, name: string | symbol) => {
		// A symbol can't be turned into text, so the pattern below would throw on it.
		if (typeof name === "symbol") {
			return undefined;
		}
		if (/^[A-Z]/.test(name)) {
			return constants.includes(name) ? constants.indexOf(name) : constants.push(name) - 1;
		}
		// Each call returns a new object, so two buffers or textures are never taken for the same
		// one.
		return answers[name] ?? (() => ({}));
	};
	return new Proxy({}, { get: answer }) as WebGL2RenderingContext; // as far as three.js asks
}

/** All internals of three.js that take part when it draws one batch. */
async function drawBatch() {
	vi.stubGlobal("ImageBitmap", class {});
	const shaders: string[] = [];
	const context = pretendWebGL(shaders);
	const renderer = new WebGPURenderer({ canvas: context.canvas as HTMLCanvasElement, context, forceWebGL: true });
	// The backend is replaced and read below only once this has set it up.
	await renderer.init();
	const internals = internalsOf(renderer);
	// The request is answered but its callback never called, so no loop of frames starts and the
	// one `render` below is all that draws.
	internals._animation.setContext({ requestAnimationFrame: () => 1, cancelAnimationFrame: () => {} });
	const { backend } = internals;
	const { beginRender, draw } = backend;
	const passes: RenderContext[] = [];
	const drawn: RenderObject[] = [];
	// Notes the pass and then goes on to the real method, with the backend as `this`; without that
	// call nothing after it would be prepared.
	backend.beginRender = (pass) => {
		passes.push(pass);
		beginRender.call(backend, pass);
	};
	backend.draw = (renderObject, info) => {
		drawn.push(renderObject);
		draw.call(backend, renderObject, info);
	};

	const list = new StorageBufferAttribute(new Float32Array(16), 4);
	const builders: NodeBuilder[] = [];
	const material = new MeshBasicNodeMaterial();
	const texture = new DataTexture(new Uint8Array(4), 1, 1);
	texture.needsUpdate = true;
	// The function runs while three.js builds the shader, which is the only moment to get hold of
	// a builder. Its result reads both a texture and a storage buffer, so that both kinds of
	// binding occur.
	material.colorNode = asNode(
		tsl.Fn((_inputs, builder) => {
			builders.push(builder);
			// Does nothing, but puts a node without a uniform among the updated ones, and only
			// such nodes have an `eventType`.
			tsl.OnObjectUpdate(() => {});
			return tsl.texture(texture).add(tsl.storage(list, "vec4", 4).setPBO(true).element(tsl.int(0)));
		})(),
	);
	// Room for one instance, 100 vertices and 100 indices; the box takes 24 and 36 of them.
	const batch = new BatchedMesh(1, 100, 100, material);
	batch.addInstance(batch.addGeometry(new BoxGeometry()));
	batch.frustumCulled = false;
	const scene = new Scene();
	scene.add(batch as Object3D);
	renderer.render(scene, new PerspectiveCamera());
	return { internals, passes, drawn, list, builders, batch, texture, shaders };
}

/**
 * `-?` makes optional fields required here, and `NonNullable` looks past null and undefined: `gl?`
 * must be listed as "value", a method as "function".
 */
type Parts<T> = { [Name in keyof T]-?: NonNullable<T[Name]> extends (...args: never) => unknown ? "function" : "value" };

test("the installed version of three.js has every private part that we read or replace", async () => {
	const { internals, passes, drawn, list, builders, batch, texture, shaders } = await drawBatch();
	const { backend, _nodes: nodes, _textures: textures, _pipelines: pipelines, _animation: animation, info } = internals;
	const missing: string[] = [];
	/** The parts may be spread over several things of a kind. The type check fails where one isn't named here. */
	const look = <T extends object>(kind: string, owners: readonly object[], parts: Parts<T>) => {
		for (const [name, type] of Object.entries(parts)) {
			// `in` also finds inherited methods and fields that are null at present, where
			// comparing the value would report them as missing. With no owners at all, every part
			// counts as missing.
			const isThere = owners.some((owner) => name in owner && (type === "value" || typeof Reflect.get(owner, name) === "function"));
			if (!isThere) {
				missing.push(`${kind}: ${name}`);
			}
		}
	};

	look<RendererInternals>("renderer", [internals], {
		backend: "value",
		_animation: "value",
		_nodes: "value",
		_textures: "value",
		_pipelines: "value",
		_precompilationState: "value",
		_beginPreCompile: "function",
		_finishPreCompile: "function",
		info: "value",
	});
	look<RendererInternals["_animation"]>("animation", [animation], { setContext: "function" });
	look<RendererInternals["_nodes"]>("nodes", [nodes], { nodeFrame: "value", getNodeFrameForRender: "function", updateBefore: "function" });
	look<RendererInternals["_nodes"]["nodeFrame"]>("frame of nodes", [nodes.nodeFrame], { frameId: "value", renderId: "value" });
	look<RendererInternals["_textures"]>("textures", [textures], { get: "function", updateTexture: "function" });
	look<{ version: number }>("known texture", [textures.get(texture)], { version: "value" });
	look<RendererInternals["_pipelines"]>("programs", [pipelines], { isReady: "function" });
	look<RendererInternals["info"]>("counts", [info], { reset: "function", calls: "value", frame: "value", render: "value" });
	look<RendererInternals["info"]["render"]>("counts of a frame", [info.render], {
		calls: "value",
		frameCalls: "value",
		drawCalls: "value",
	});
	// This second renderer is never initialised: its backend only has to have the fields, and
	// `device` may still be empty.
	look<WebGPUBackend>("WebGPU", [new WebGPURenderer({ canvas: backend.gl!.canvas as HTMLCanvasElement }).backend], {
		device: "value",
		trackTimestamp: "value",
	});
	look<WebGLBackend>("WebGL", [backend], {
		gl: "value",
		state: "value",
		extensions: "value",
		textureUtils: "value",
		bufferRenderer: "value",
		get: "function",
		delete: "function",
		trackTimestamp: "value",
		updateTimeStampUID: "function",
		_currentContext: "value",
		beginRender: "function",
		finishRender: "function",
		beginCompute: "function",
		draw: "function",
		_draw: "function",
		updateBinding: "function",
		_completeCompile: "function",
		destroyPipeline: "function",
	});
	look<WebGLBackend["extensions"]>("extensions", [backend.extensions], { get: "function" });
	look<WebGLBackend["textureUtils"]>("uploads of textures", [backend.textureUtils], {
		updateTexture: "function",
		copyBufferToTexture: "function",
	});
	look<WebGLState>("settings", [backend.state], {
		currentBoundBufferBases: "value",
		currentBoundFramebuffers: "value",
		currentBoundTextures: "value",
		currentProgram: "value",
		currentVAO: "value",
		bindFramebuffer: "function",
		bindTexture: "function",
		activeTexture: "function",
		pixelStorei: "function",
		viewport: "function",
		setScissorTest: "function",
		setColorMask: "function",
		setDepthMask: "function",
		setMaterial: "function",
		setMRTBlending: "function",
		setVertexState: "function",
		useProgram: "function",
	});
	look<BufferRenderer>("draw calls", [backend.bufferRenderer], { mode: "value", index: "value", type: "value", info: "value" });
	look<GpuTexture>("texture on the GPU", [backend.get(texture)], {
		textureGPU: "value",
		glTextureType: "value",
		glFormat: "value",
		glType: "value",
	});
	look<RenderContext>("render pass", passes, {
		mrt: "value",
		textures: "value",
		viewport: "value",
		scissor: "value",
		viewportValue: "value",
		scissorValue: "value",
		clearColorValue: "value",
		clearColor: "value",
		clearDepth: "value",
	});

	// Uniform buffers and textures are separate bindings, so their flags are found on different
	// members of this list.
	const bindings = drawn.flatMap((renderObject) => renderObject.getBindings().flatMap((group) => group.bindings));
	const states = drawn.map((renderObject) => renderObject.getNodeBuilderState());
	look<RenderObject>("drawn object", drawn, {
		object: "value",
		material: "value",
		hardwareClippingPlanes: "value",
		pipeline: "value",
		getBindings: "function",
		getNodeBuilderState: "function",
	});
	look<{ programGPU: WebGLProgram }>(
		"program on the GPU",
		drawn.map(({ pipeline }) => backend.get(pipeline)),
		{ programGPU: "value" },
	);
	look<Binding>("binding", bindings, {
		name: "value",
		isUniformBuffer: "value",
		isSampledTexture: "value",
		textureNode: "value",
		update: "function",
		clearUpdateRanges: "function",
	});
	// A binding of a texture has no buffer of its own; one binding with `bufferGPU` is enough.
	look<{ bufferGPU: WebGLBuffer }>(
		"binding on the GPU",
		bindings.map((binding) => backend.get(binding)),
		{ bufferGPU: "value" },
	);
	look<ReturnType<RenderObject["getNodeBuilderState"]>>("nodes of a render object", states, {
		updateNodes: "value",
		updateBeforeNodes: "value",
		updateAfterNodes: "value",
	});
	look<UpdateNode>(
		"changing node",
		states.flatMap((state) => state.updateNodes),
		{
			isUniformGroup: "value",
			eventType: "value",
			updateReference: "function",
			update: "function",
		},
	);
	// A real batch of three.js, since `makeMultiDrawMesh` gives its own meshes fields of these
	// same names.
	look<BatchedMeshInternals>("batch", [batch], {
		isBatchedMesh: "value",
		_matricesTexture: "value",
		_indirectTexture: "value",
		_colorsTexture: "value",
		_mergedDrawStarts: "value",
		_mergedDrawCounts: "value",
		_mergedDrawInstanceCounts: "value",
		_mergedDrawCount: "value",
		_multiDrawBytesPerElement: "value",
	});
	look<BuilderDetails>("builder", builders, { renderer: "value", isFlipY: "function", isAvailable: "function", getDrawIndex: "function" });
	look<TextureNodeInternals>("texture node", [new TextureNode(texture)], { setupUV: "function" });
	// Filled in while the shader was built, because the color node asked for it with `setPBO`.
	look<StorageBufferInternals>("storage buffer", [list], { pbo: "value" });
	// This name is no property of an object but stands in the generated shader, so the texts are
	// searched for it.
	if (!shaders.some((text) => text.includes(drawIdUniform))) {
		missing.push(`shader: ${drawIdUniform}`);
	}
	expect(missing, "parts that the installed version lacks").toEqual([]);
});
