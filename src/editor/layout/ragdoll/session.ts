import { paths } from "desktop-shell/page";
import { Observable, type PlainRecord, type RagdollBodyConfiguration, type Skeleton, type TransformNode } from "korvale";
import { parseRagdollConfiguration, type RagdollConfiguration } from "korvale-editor-tools";
import { keepUnread } from "../../../kinds/files/merge/merge.ts";
import { isRecord } from "../../../kinds/files/unread-values.ts";
import type { Moves } from "../../../project/moves/follow.ts";
import { getProjectAssetsRootUrl } from "../../../tools/project-configuration.ts";
import { reasonOf } from "../../../tools/reason.ts";
import { showAlert } from "../../../ui/dialog.tsx";
import { toast } from "../../../ui/toaster.tsx";
import type { EditorWindow } from "../../editor-window.ts";
import type { RagdollPreview } from "./preview.ts";
import { computeMixamoRagdollTemplate, getRagdollRootNode } from "./template/template.ts";
import { throwRagdoll } from "./throw-ragdoll.ts";

const axisNames = ["rotationAxis", "boneOffsetAxis"] as const;
const lengthNames = ["width", "height", "depth", "boxOffset"] as const;

/** The scale that brings a model to centimetres. Only glTF counts metres. */
const getUsualScale = (path: string) => (/\.(glb|gltf)$/i.test(path) ? 100 : 1);

/** A ".ragdoll" file that is being edited: its record, the model, and the physics bodies of the preview. */
export class RagdollSession {
	/** Notified after each change, so that panels redraw. */
	readonly onChanged = new Observable<void>();
	selectedConfiguration: RagdollBodyConfiguration | null = null;
	isLoading = false;
	private _record: RagdollConfiguration = { scalingFactor: 100, runtimeConfiguration: [] };
	/**
	 * The record in the file, and how the session serialized it right after reading. The difference, such as data of newer
	 * versions, is written back unchanged.
	 */
	private _stored: PlainRecord = {};
	private _said: PlainRecord = {};
	private _preview: RagdollPreview | null = null;
	/** Warnings about the present bodies that were already shown in the console. */
	private _toldFaults: readonly string[] = [];
	private _tellReady: () => void = () => {};
	/** Resolves when the preview has started. Models that are dropped earlier wait for it. */
	private readonly _ready = new Promise<void>((resolve) => {
		this._tellReady = resolve;
	});

	constructor(private readonly _editor: EditorWindow) {}

	// ── The file ──

	/** Reads the content of the file. */
	async take(stored: PlainRecord): Promise<void> {
		const entries: unknown = stored.runtimeConfiguration ?? [];
		if (!Array.isArray(entries) || !entries.every((entry) => isRecord(entry) && Array.isArray(entry.bones ?? []))) {
			throw new Error("its list of bodies is damaged");
		}
		const record = structuredClone(stored);
		parseRagdollConfiguration(record);
		const { assetRelativePath, rootNodeId, skeletonName, scalingFactor, skeletonPlace, runtimeConfiguration = [] } = record;
		this._record = {
			...(typeof assetRelativePath === "string" && { assetRelativePath }),
			...(typeof rootNodeId === "string" && { rootNodeId }),
			...(typeof skeletonName === "string" && { skeletonName }),
			scalingFactor: scalingFactor > 0 ? scalingFactor : 100,
			...(Array.isArray(skeletonPlace) && { skeletonPlace }),
			runtimeConfiguration,
		};
		this._stored = stored;
		this._said = this._serialize();
		this.selectedConfiguration = null;
		await this._loadModel();
	}

	collect(): PlainRecord {
		return keepUnread(this._stored, this._said, this._serialize()) as PlainRecord; // merging records gives a record
	}

	private _serialize(): PlainRecord {
		const { assetRelativePath, rootNodeId = "", skeletonName = "", scalingFactor, skeletonPlace, runtimeConfiguration } = this._record;
		return {
			...(assetRelativePath && { assetRelativePath }),
			rootNodeId,
			skeletonName,
			scalingFactor,
			...(skeletonPlace && { skeletonPlace }),
			runtimeConfiguration: runtimeConfiguration.map((entry) => {
				const stored: PlainRecord = { ...entry };
				for (const name of axisNames) {
					stored[name] = entry[name]?.asArray();
				}
				return stored;
			}),
		};
	}

	followMoves(moves: Moves): void {
		const { assetRelativePath: path } = this._record;
		this._record.assetRelativePath = (path && moves.get(path)) ?? path;
	}

	// ── The model ──

	/** Called when the preview has started. */
	show(preview: RagdollPreview): void {
		this._preview = preview;
		this._tellReady();
	}

	get hasModel(): boolean {
		return Boolean(this._preview?.container);
	}

	async chooseModel(absolutePath: string): Promise<void> {
		const { _record: record } = this;
		const root = getProjectAssetsRootUrl();
		if (root) {
			const { assetRelativePath: former } = record;
			const usual = getUsualScale(absolutePath);
			// The user may have chosen another scale for a former version of the model.
			const scalingFactor = former && getUsualScale(former) === usual ? record.scalingFactor : usual;
			this._record = { ...record, scalingFactor, assetRelativePath: paths.relative(root, absolutePath) };
			if (await this._loadModel()) {
				this._record.skeletonName = this.skeleton?.name ?? "";
				this._record.rootNodeId = this.rootNode?.id ?? "";
			} else {
				this._record = record;
			}
			this.onChanged.notify();
		}
	}

	/** Returns whether the model was loaded. */
	private async _loadModel(): Promise<boolean> {
		const { assetRelativePath, scalingFactor } = this._record;
		const root = getProjectAssetsRootUrl();
		if (!assetRelativePath || !root) {
			return false;
		}
		this.isLoading = true;
		this.onChanged.notify();
		await this._ready;
		const { _preview: preview } = this;
		if (!preview) {
			return false; // closed meanwhile
		}
		try {
			await preview.load(paths.join(root, assetRelativePath), scalingFactor, this._editor.layout.preview.scene);
			this.rebuild();
			return true;
		} catch (error) {
			if (!preview.scene.isDisposed) {
				showAlert("Failed to load asset", `An error occurred while loading the asset: ${reasonOf(error)}`);
			}
			return false;
		} finally {
			this.isLoading = false;
			this.onChanged.notify();
		}
	}

	get skeletons(): readonly Skeleton[] {
		return this._preview?.container?.skeletons ?? [];
	}

	get skeleton(): Skeleton | null {
		return this.skeletons.find(({ name }) => name === this._record.skeletonName) ?? this.skeletons[0] ?? null;
	}

	get nodes(): readonly TransformNode[] {
		return this._preview?.listNodes() ?? [];
	}

	/** The selected root node, or the one to which the bones are relative. */
	get rootNode(): TransformNode | null {
		const { container } = this._preview ?? {};
		const chosen = this.nodes.find(({ id }) => id === this._record.rootNodeId);
		return chosen ?? (container && this.skeleton ? getRagdollRootNode(container, this.skeleton) : null);
	}

	// ── What the fields edit ──

	get skeletonName(): string {
		return this.skeleton?.name ?? "";
	}

	set skeletonName(name: string) {
		this._record.skeletonName = name;
	}

	get rootNodeId(): string {
		return this.rootNode?.id ?? "";
	}

	set rootNodeId(id: string) {
		this._record.rootNodeId = id;
	}

	get scalingFactor(): number {
		return this._record.scalingFactor;
	}

	/** Also scales the boxes, which were measured on the model at its previous size. */
	set scalingFactor(factor: number) {
		const { _record: record } = this;
		for (const entry of record.runtimeConfiguration) {
			for (const name of lengthNames) {
				const length = entry[name];
				if (length) {
					// While the user types "150", the factor is 1 and 15 first. Rounding removes the errors of these steps.
					entry[name] = Number(((length * factor) / record.scalingFactor).toPrecision(12));
				}
			}
		}
		record.scalingFactor = factor;
	}

	get configurations(): readonly RagdollBodyConfiguration[] {
		return this._record.runtimeConfiguration;
	}

	set configurations(entries: readonly RagdollBodyConfiguration[]) {
		this._record.runtimeConfiguration = [...entries];
	}

	// ── The bodies ──

	get isRunning(): boolean {
		return this._preview?.ragdoll?.isFalling ?? false;
	}

	/** Ends a fall, and creates the bodies again for the character in its rest pose. */
	rebuild(): void {
		const { _preview: preview, skeleton, rootNode } = this;
		preview?.removeRagdoll();
		preview?.setScale(this.scalingFactor > 0 ? this.scalingFactor : 1);
		if (preview && skeleton && rootNode) {
			const space = getRagdollRootNode(preview.container!, skeleton); // the skeleton is one of its own
			this._record.skeletonPlace = space?.computeWorldMatrix(true).asArray();
			const { faults } = preview.createRagdoll(skeleton, rootNode, this.configurations);
			for (const fault of faults.filter((fault) => !this._toldFaults.includes(fault))) {
				this._editor.layout.console.warn(fault);
			}
			this._toldFaults = faults;
		}
		this.onChanged.notify();
	}

	toggleFall(): void {
		const { isRunning } = this;
		// Entries that were added or removed since have no effect on the bodies yet.
		this.rebuild();
		const { ragdoll } = this._preview ?? {};
		if (isRunning || !ragdoll || ragdoll.parts.length === 0) {
			return;
		}
		ragdoll.fall();
		throwRagdoll(ragdoll, this.configurations.length, this.scalingFactor);
		this._preview?.wake();
		this.onChanged.notify();
	}

	applyTemplate(): void {
		const { container } = this._preview ?? {};
		const found = container && computeMixamoRagdollTemplate(container);
		if (!found) {
			toast.warning("No bone of this model has a name that the template knows.");
			return;
		}
		if (found.missing.length > 0) {
			const description = "The template needs the names that Mixamo gives to bones. Add the others by hand.";
			toast.warning(`No bone was found for: ${found.missing.join(", ")}.`, { description });
		}
		this._record.skeletonName = found.skeleton.name;
		this._record.rootNodeId = found.rootNode.id;
		this.configurations = found.runtimeConfiguration;
		this.rebuild();
	}

	add(): void {
		const bone = this.skeleton?.bones[0];
		if (bone) {
			const entry = { bones: [bone.name], name: `Configuration ${this.configurations.length + 1}` };
			this.configurations = [...this.configurations, entry];
			this.select(entry);
		}
	}

	removeSelected(): void {
		const left = this.configurations.filter((entry) => entry !== this.selectedConfiguration);
		if (left.length < this.configurations.length) {
			this.configurations = left;
			this.select(left[0] ?? null);
		}
	}

	select(entry: RagdollBodyConfiguration | null): void {
		this.selectedConfiguration = entry;
		this.onChanged.notify();
	}

	close(): void {
		this._preview?.dispose();
		this._preview = null;
		this._tellReady();
	}
}
