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
	type Batch,
	type Binding,
	type Buffers,
	type BuilderDetails,
	type ChangingNode,
	type ComputedList,
	drawNumber,
	internalsOf,
	type KnownTexture,
	type Prepared,
	type RenderContext,
	type RendererInternals,
	type TextureNodeInternals,
	type WebGLSettings,
	type WebGLSide,
	type WebGPUSide,
} from "./internals.ts";

/** Takes every call for granted and draws nothing. */
function pretendWebGL(shaders: string[]): WebGL2RenderingContext {
	const canvas = { width: 8, height: 8, style: {}, addEventListener: () => {}, removeEventListener: () => {} };
	const answers: Record<string, unknown> = {
		canvas,
		drawingBufferWidth: 8,
		drawingBufferHeight: 8,
		getParameter: () => 16,
		getProgramParameter: () => true,
		getShaderParameter: () => true,
		getContextAttributes: () => ({}),
		getExtension: () => null,
		getSupportedExtensions: () => [],
		isContextLost: () => false,
		shaderSource: (_shader: object, text: string) => shaders.push(text),
	};
	const constants: string[] = [];
	const answer = (_target: object, name: string | symbol) => {
		if (typeof name === "symbol") {
			return undefined;
		}
		if (/^[A-Z]/.test(name)) {
			return constants.includes(name) ? constants.indexOf(name) : constants.push(name) - 1;
		}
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
	await renderer.init();
	const inside = internalsOf(renderer);
	inside._animation.setContext({ requestAnimationFrame: () => 1, cancelAnimationFrame: () => {} });
	const { backend: side } = inside;
	const { beginRender, draw } = side;
	const passes: RenderContext[] = [];
	const drawn: Prepared[] = [];
	side.beginRender = (pass) => {
		passes.push(pass);
		beginRender.call(side, pass);
	};
	side.draw = (prepared, info) => {
		drawn.push(prepared);
		draw.call(side, prepared, info);
	};

	const list = new StorageBufferAttribute(new Float32Array(16), 4);
	const builders: NodeBuilder[] = [];
	const material = new MeshBasicNodeMaterial();
	const texture = new DataTexture(new Uint8Array(4), 1, 1);
	texture.needsUpdate = true;
	material.colorNode = asNode(
		tsl.Fn((_inputs, builder) => {
			builders.push(builder);
			tsl.OnObjectUpdate(() => {});
			return tsl.texture(texture).add(tsl.storage(list, "vec4", 4).setPBO(true).element(tsl.int(0)));
		})(),
	);
	const batch = new BatchedMesh(1, 100, 100, material);
	batch.addInstance(batch.addGeometry(new BoxGeometry()));
	batch.frustumCulled = false;
	const scene = new Scene();
	scene.add(batch as Object3D);
	renderer.render(scene, new PerspectiveCamera());
	return { inside, passes, drawn, list, builders, batch, picture: texture, shaders };
}

type Parts<T> = { [Name in keyof T]-?: NonNullable<T[Name]> extends (...args: never) => unknown ? "function" : "value" };

test("the installed drawing library has every private part that we read or replace", async () => {
	const { inside, passes, drawn, list, builders, batch, picture: texture, shaders } = await drawBatch();
	const { backend: side, _nodes: nodes, _textures: textures, _pipelines: pipelines, _animation: animation, info } = inside;
	const missing: string[] = [];
	/** The parts may be spread over several things of a kind. The type check fails where one isn't named here. */
	const look = <T extends object>(kind: string, things: readonly object[], parts: Parts<T>) => {
		for (const [name, type] of Object.entries(parts)) {
			const isThere = things.some((thing) => name in thing && (type === "value" || typeof Reflect.get(thing, name) === "function"));
			if (!isThere) {
				missing.push(`${kind}: ${name}`);
			}
		}
	};

	look<RendererInternals>("renderer", [inside], {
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
	look<RendererInternals["_animation"]>("clock", [animation], { setContext: "function" });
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
	look<WebGPUSide>("WebGPU", [new WebGPURenderer({ canvas: side.gl!.canvas as HTMLCanvasElement }).backend], {
		device: "value",
		trackTimestamp: "value",
	});
	look<WebGLSide>("WebGL", [side], {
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
	look<WebGLSide["extensions"]>("extensions", [side.extensions], { get: "function" });
	look<WebGLSide["textureUtils"]>("sending of textures", [side.textureUtils], { updateTexture: "function" });
	look<WebGLSettings>("settings", [side.state], {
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
	look<Buffers>("calls for triangles", [side.bufferRenderer], { mode: "value", index: "value", type: "value", info: "value" });
	look<KnownTexture>("texture on the card", [side.get(texture)], {
		textureGPU: "value",
		glTextureType: "value",
		glFormat: "value",
		glType: "value",
	});
	look<RenderContext>("picture", passes, {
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

	const bindings = drawn.flatMap((prepared) => prepared.getBindings().flatMap((group) => group.bindings));
	const states = drawn.map((prepared) => prepared.getNodeBuilderState());
	look<Prepared>("drawn object", drawn, {
		object: "value",
		material: "value",
		hardwareClippingPlanes: "value",
		pipeline: "value",
		getBindings: "function",
		getNodeBuilderState: "function",
	});
	look<{ programGPU: WebGLProgram }>(
		"program on the card",
		drawn.map(({ pipeline }) => side.get(pipeline)),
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
	look<{ bufferGPU: WebGLBuffer }>(
		"binding on the card",
		bindings.map((binding) => side.get(binding)),
		{ bufferGPU: "value" },
	);
	look<ReturnType<Prepared["getNodeBuilderState"]>>("nodes of an object", states, {
		updateNodes: "value",
		updateBeforeNodes: "value",
		updateAfterNodes: "value",
	});
	look<ChangingNode>(
		"changing node",
		states.flatMap((state) => state.updateNodes),
		{
			isUniformGroup: "value",
			eventType: "value",
			updateReference: "function",
			update: "function",
		},
	);
	look<Batch>("batch", [batch], {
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
	look<TextureNodeInternals>("reader of a texture", [new TextureNode(texture)], { setupUV: "function" });
	look<ComputedList>("computed list", [list], { pbo: "value" });
	if (!shaders.some((text) => text.includes(drawNumber))) {
		missing.push(`shader: ${drawNumber}`);
	}
	expect(missing, "parts that the installed version lacks").toEqual([]);
});
