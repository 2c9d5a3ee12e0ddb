import type { CustomShader } from "../../draw/surface/customShader.ts";
import { type GraphRisk, readBlocks } from "../../graphs/graphBlock.ts";
import { Color3 } from "../../maths/color.ts";
import { Observable } from "../../misc/observable.ts";
import type { PlainRecord } from "../../misc/plainRecord.ts";
import { TellProblem } from "../../misc/problems.ts";
import { RegisterClass } from "../../misc/registries.ts";
import type { Scene } from "../../scene/index.ts";
import type { BaseTexture } from "../../textures/index.ts";
import { CustomMaterial } from "../customMaterial.ts";
import { ImageProcessingConfiguration } from "../imageProcessingConfiguration.ts";
import { type CompiledGraph, compileGraph } from "./compileGraph.ts";
import { NodeMaterialBlock, NodeMaterialBlockConnectionPointTypes } from "./nodeMaterialBlock.ts";

const notBuilt: CustomShader = { values: {}, textures: {}, color: ({ tsl }) => tsl.vec4(1, 1, 1, 1) };

/**
 * An editor, or its undo history, may keep references to blocks. So a block with the same id and class stays the same object, and
 * so does its texture if it hasn't changed.
 */
function keepKnown(blocks: readonly NodeMaterialBlock[], previous: readonly NodeMaterialBlock[]): NodeMaterialBlock[] {
	const known = new Map(previous.map((block) => [block.id, block]));
	const findOwn = (block: NodeMaterialBlock) => {
		const own = known.get(block.id);
		known.delete(block.id);
		return own?.customType === block.customType ? own : block;
	};
	const kept = new Map(blocks.map((block) => [block, findOwn(block)]));
	for (const [block, own] of kept) {
		for (const [input, { block: from, output }] of block.connections) {
			block.connections.set(input, { block: kept.get(from)!, output }); // all of them are in the graph
		}
		if (own !== block) {
			const { texture } = own;
			Object.assign(own, block);
			if (texture && !texture.isDisposed && JSON.stringify(texture.serialize()) === JSON.stringify(block.texture?.serialize())) {
				own.texture = texture;
				block.texture?.dispose();
			}
		}
	}
	return [...kept.values()];
}

/**
 * A material that is defined by a graph of blocks. After changes of the graph, call `build`. Values of input blocks take effect
 * immediately.
 */
export class NodeMaterial extends CustomMaterial {
	static override serializedFields = { maxSimultaneousLights: "value" } as const;

	attachedBlocks: NodeMaterialBlock[] = [];
	/** The positions of the blocks in the graph editor. */
	editorData: PlainRecord | null = null;
	maxSimultaneousLights = 4;
	override imageProcessingConfiguration = new ImageProcessingConfiguration();
	readonly onBuildObservable = new Observable<NodeMaterial>();
	private _compiled: CompiledGraph = { customShader: notBuilt, blocks: [], risk: null };

	override getClassName(): string {
		return "NodeMaterial";
	}

	override get customShader(): CustomShader {
		return this._compiled.customShader;
	}

	override get isLit(): boolean {
		return this.customShader.layers !== undefined;
	}

	override get isTransmissive(): boolean {
		return this.customShader.usesTransmission === true;
	}

	override getUniform(name: string): unknown {
		const block = this._compiled.blocks[Number(name)];
		return name === "time" ? this.time : block?.isTexture ? block.texture : block?.value;
	}

	/** Why some GPUs may not be able to draw this graph. */
	get risk(): GraphRisk | null {
		return this._compiled.risk;
	}

	getInputBlocks(): NodeMaterialBlock[] {
		return this.attachedBlocks.filter(({ isInput }) => isInput);
	}

	getAllTextureBlocks(): NodeMaterialBlock[] {
		return this.attachedBlocks.filter(({ isTexture }) => isTexture);
	}

	override getActiveTextures(): BaseTexture[] {
		return [...new Set(this.getAllTextureBlocks().flatMap(({ texture }) => texture ?? []))];
	}

	override needAlphaBlending(): boolean {
		const output = this.attachedBlocks.find((block) => block.getClassName() === "FragmentOutputBlock");
		return super.needAlphaBlending() || (this.transparencyMode === null && output?.connections.has("a") === true);
	}

	clear(): void {
		this.attachedBlocks = [];
		this.editorData = null;
	}

	/** Resets the graph to a diffuse surface with one colour. */
	setToDefault(): void {
		this.clear();
		const color = new NodeMaterialBlock("InputBlock", "Color");
		color.type = NodeMaterialBlockConnectionPointTypes.Color3;
		color.value = new Color3(0.8, 0.8, 0.8);
		color.visibleInInspector = true;
		const light = new NodeMaterialBlock("LightBlock", "Light").connect("color", color);
		this.attachedBlocks.push(color, light, new NodeMaterialBlock("FragmentOutputBlock", "Pixel").connect("rgb", light));
	}

	/** If the graph can't be drawn, throws and keeps the previous look. */
	build(_verbose = false): void {
		this._compiled = compileGraph(this.attachedBlocks);
		this.onBuildObservable.notify(this);
	}

	override clone(name: string): NodeMaterial {
		const { id: _id, uniqueId: _uniqueId, ...record } = this.serialize();
		const clone = new NodeMaterial(name, this.getScene());
		clone.parseSerializedObject({ ...record, name });
		for (const [index, { texture }] of this.attachedBlocks.entries()) {
			clone.attachedBlocks[index]!.texture?.dispose();
			clone.attachedBlocks[index]!.texture = texture;
		}
		clone.build();
		return clone;
	}

	override serialize(): PlainRecord {
		const record = super.serialize();
		record.blocks = this.attachedBlocks.map((block) => block.serialize());
		if (this.editorData) {
			record.editorData = structuredClone(this.editorData);
		}
		return record;
	}

	/** Applies the graph and the values of a record. If that graph is invalid, throws and keeps the current one. */
	parseSerializedObject(record: PlainRecord, rootUrl = ""): void {
		const blocks: NodeMaterialBlock[] = [];
		const read = (block: PlainRecord) => {
			const made = NodeMaterialBlock.Parse(block, this.getScene(), rootUrl);
			blocks.push(made);
			return made;
		};
		try {
			compileGraph(readBlocks(record, read));
		} catch (error) {
			for (const { texture } of blocks) {
				texture?.dispose();
			}
			throw error;
		}
		this._readRecord(record, rootUrl);
		this.attachedBlocks = keepKnown(blocks, this.attachedBlocks);
		this.editorData = record.editorData ? structuredClone(record.editorData) : null;
	}

	static override _FromRecord(record: PlainRecord, scene: Scene, rootUrl: string): NodeMaterial | null {
		const material = new NodeMaterial(record.name ?? "", scene);
		try {
			material.parseSerializedObject(record, rootUrl);
			material.build();
			return material;
		} catch (error) {
			material.dispose();
			TellProblem("error", `The graph of the material "${record.name}" can't be drawn: ${(error as Error).message}.`);
			return null;
		}
	}
}

RegisterClass("KORVALE.NodeMaterial", NodeMaterial);
