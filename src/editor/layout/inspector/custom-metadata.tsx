/*
 * Lets the user add, edit and remove named strings kept under `customMetadata` in a node's
 * metadata. The section reads the keys from the node at each render and holds no copy of them, so
 * adding or removing a key has to end in `redraw`. Both of these are registered for undo as
 * functions that edit the node directly, whereas a text edit goes through the string field, which
 * reads and writes `value` on a small wrapper object.
 */
import type { Node } from "korvale";
import { Plus, X } from "lucide-react";
import { ensureNodeMetadata } from "../../../tools/node/metadata.ts";
import { registerUndoRedo } from "../../../tools/undoredo.ts";
import { Button } from "../../../ui/button.tsx";
import { showAlert, showPrompt } from "../../../ui/dialog.tsx";
import { useRedraw } from "../../../ui/use-redraw.ts";
import { Searched } from "../../fields/search.ts";
import { EditorInspectorSectionField } from "../../fields/section.tsx";
import { EditorInspectorStringField } from "../../fields/string.tsx";

/**
 * Accepts `speed_2` and `_id`, but rejects `2speed` and `a-b`.
 */
const keyPattern = /^[a-zA-Z_][a-zA-Z0-9_]*$/;

type Values = Record<string, string>;

function getValues(object: Node): Values | undefined {
	return object.metadata?.["customMetadata"];
}

/** Defined as an own property whatever the key is, even "__proto__". */
function setValue(object: Node, key: string, value: string) {
	const metadata = ensureNodeMetadata(object);
	metadata["customMetadata"] ??= {};
	// Assigning a string to `__proto__` would run the inherited setter and store nothing. The
	// flags default to false for a new property, which would then be missing from `Object.keys`
	// and could be neither rewritten nor deleted.
	Object.defineProperty(metadata["customMetadata"], key, { value, enumerable: true, configurable: true, writable: true });
}

/** Wraps one value for its text field, since a dotted path can't address any key, such as "constructor". */
class MetadataValue {
	constructor(
		private readonly _object: Node,
		private readonly _key: string,
	) {}

	get value(): string {
		return getValues(this._object)?.[this._key] ?? "";
	}

	set value(text: string) {
		// A field may still write after its node is gone; such text is dropped.
		if (!this._object.isDisposed()) {
			setValue(this._object, this._key, text);
		}
	}
}

/** The "Metadata" section: named texts on an object, which the project's own code can read. */
export function CustomMetadataInspector({ object }: { object: Node }) {
	const redraw = useRedraw();
	const keys = Object.keys(getValues(object) ?? {});
	return (
		<EditorInspectorSectionField title="Metadata">
			{keys.map((key) => (
				<Searched key={key} label={key}>
					<div className="flex items-center gap-1">
						<div className="min-w-0 flex-1">
							<EditorInspectorStringField label={key} object={new MetadataValue(object, key)} property="value" onChange={redraw} />
						</div>
						<Button variant="ghost" size="icon" aria-label={`Remove ${key}`} onClick={() => removeKey(object, key, redraw)}>
							<X className="size-4" />
						</Button>
					</div>
				</Searched>
			))}
			<Searched label="Add">
				{keys.length === 0 && (
					<p className="text-center text-muted-foreground">No metadata found. Click "Add" to create a new key-value pair.</p>
				)}
				<Button variant="secondary" className="w-full" onClick={() => void addKey(object, redraw)}>
					<Plus className="size-4" /> Add
				</Button>
			</Searched>
		</EditorInspectorSectionField>
	);
}

async function addKey(object: Node, redraw: () => void) {
	const key = await showPrompt("Add Custom Metadata", "Enter the key name for the new metadata:");
	// The node can be disposed while the prompt is open, so this is checked after the await.
	if (!key || object.isDisposed()) {
		return;
	}
	if (!keyPattern.test(key)) {
		showAlert("Invalid Key Name", "Key must start with a letter or underscore and contain only letters, numbers, and underscores.");
		return;
	}
	// Inherited names don't count as duplicates, so `constructor` can be added once.
	if (Object.hasOwn(getValues(object) ?? {}, key)) {
		showAlert("Duplicate Key", `Key "${key}" already exists.`);
		return;
	}
	registerUndoRedo({
		objects: [object],
		executeRedo: true,
		redo: () => setValue(object, key, ""),
		undo: () => {
			delete getValues(object)?.[key];
		},
	});
	redraw();
}

function removeKey(object: Node, key: string, redraw: () => void) {
	// Read before the removal is registered, because `executeRedo` deletes the value at once and
	// undo needs it.
	const value = getValues(object)?.[key];
	if (value === undefined) {
		return;
	}
	registerUndoRedo({
		objects: [object],
		executeRedo: true,
		redo: () => {
			const values = getValues(object);
			if (values) {
				delete values[key];
				// Removing the last key drops the container as well; `setValue` creates it again
				// on undo.
				if (Object.keys(values).length === 0) {
					delete object.metadata!["customMetadata"];
				}
			}
		},
		undo: () => setValue(object, key, value),
	});
	redraw();
}
