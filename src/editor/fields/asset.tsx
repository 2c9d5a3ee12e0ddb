/*
 * Shows a slot in the inspector that holds the path of an asset, and decides which files it takes.
 * A dropped file and one from the file dialog go the same way: it is checked against the kind of
 * asset, turned into a project path, then written and recorded as one undo step. Clearing the slot
 * skips the check and stores null.
 */
import { files, paths } from "desktop-shell/page";
import type { ReactNode } from "react";
import { getExtension, getSlot } from "../../assets/index.ts";
import { getAssetName, getProjectAssetsRootUrl } from "../../tools/project-configuration.ts";
import { showAlert } from "../../ui/dialog.tsx";
import { assetsDragType, useDropZone } from "../dragged.ts";
import { useBoundValue } from "./bound-value.ts";
import { ChooseFileButton } from "./choose-file.tsx";
import { nameOf } from "./field-row.tsx";
import type { EditorInspectorFieldOptions } from "./options.ts";
import { Slot } from "./slot.tsx";
import type { ValueConversion } from "./value.ts";

export interface EditorInspectorAssetFieldProps extends EditorInspectorFieldOptions {
	/** Which kind of files it accepts; any file when absent or unknown. */
	assetType?: string;
	/** Of materials only those of this class, such as "PBRMaterial". */
	typeRestriction?: string;
	/** Where the object stores something else than a path or null. */
	convert?: ValueConversion;
	/**
	 * Runs after the new path is in the object and before the undo step is recorded. Choosing the
	 * path that is already there doesn't call it.
	 */
	onChange?: (path: string | null) => void;
}

/**
 * Gives undefined when reading or parsing fails. Null can't stand for that, since a file
 * containing just null is valid JSON.
 */
async function readJson(path: string): Promise<{ customType?: unknown } | null | undefined> {
	try {
		return await files.readJson<{ customType?: unknown } | null>(path);
	} catch {
		return undefined;
	}
}

/** Why the slot doesn't accept a file; null when it does. */
export async function findRefusal(path: string, assetType = "", typeRestriction = "AnyMaterial"): Promise<ReactNode> {
	if (assetType === "json") {
		return (await readJson(path)) === undefined ? "Only parsable JSON files are supported." : null;
	}
	// An unknown or absent type has no slot, and so no restriction on the extension.
	const slot = getSlot(assetType);
	if (slot && !slot.extensions.includes(getExtension(path))) {
		return `Only ${slot.title} (${slot.extensions.join(", ")}) are supported.`;
	}
	if (assetType !== "material" || typeRestriction === "AnyMaterial") {
		return null;
	}
	const record = await readJson(path);
	// Covers an unreadable file and one that contains only null; neither has a class to compare.
	if (!record) {
		return `"${paths.basename(path)}" can't be read as a material.`;
	}
	const [wanted, found] = [`KORVALE.${typeRestriction}`, String(record.customType ?? "KORVALE.StandardMaterial")];
	return wanted === found ? null : (
		<>
			Only <b>{wanted}</b> materials are supported. You tried to drag'n'drop a <b>{found}</b> material.
		</>
	);
}

/** Links a file of the project by its path. Files can be dropped on it. */
export function EditorInspectorAssetField(props: EditorInspectorAssetFieldProps) {
	const { label, tooltip, assetType, typeRestriction, onChange, ...binding } = props;
	const path = useBoundValue<string | null>(binding, null);
	const assign = (value: string | null) => {
		// An empty path counts as null, so clearing an empty slot leaves no undo step.
		if (value !== (path.value || null)) {
			path.change(value);
			onChange?.(value);
			path.commit();
		}
	};
	const take = async (file: string) => {
		// Reading the file takes time, in which another project may be opened. The root is
		// therefore compared again before assigning, and without a project nothing is assigned.
		const root = getProjectAssetsRootUrl();
		const refusal = root && (await findRefusal(file, assetType, typeRestriction));
		if (refusal) {
			showAlert("Can't assign asset", refusal);
		} else if (root && root === getProjectAssetsRootUrl()) {
			assign(getAssetName(file));
		}
	};
	const zone = useDropZone(assetsDragType, take, { onlyOwn: true });
	const text = path.value ? paths.basename(path.value) : undefined;
	const name = nameOf(label, binding.property);
	const slot = getSlot(assetType ?? "");
	// File dialogs want extensions without the dot: ".gui" becomes "gui". Without a slot there is
	// no filter.
	const filters = slot && [{ name: slot.title, extensions: slot.extensions.map((extension) => extension.slice(1)) }];
	return (
		<Slot
			name={name}
			label={label}
			tooltip={tooltip}
			text={text}
			zone={zone}
			onClear={() => assign(null)}
			button={<ChooseFileButton name={name} filters={filters} onChoose={take} />}
		/>
	);
}
