/*
 * Looks at the texture slots of a PBR material and offers to pack those that qualify into one
 * image. The slots form two groups, one for a specular and roughness texture and one for ORM, and
 * `getMergeable` decides slot by slot which names are listed. Each group with enough names gets an
 * `Offer`, whose button runs the merge function handed to it and reports a failure to the editor.
 */
import type { PBRMaterial } from "korvale";
import { useState } from "react";
import { Button } from "../../../../../ui/button.tsx";
import type { EditorWindow } from "../../../../editor-window.ts";
import { EditorInspectorBlockField } from "../../../../fields/block.tsx";
import { useIsSearching } from "../../../../fields/search.ts";
import { tellFailure } from "../../../../tell-failure.ts";
import { getMergeable, mergeIntoOrm, mergeIntoSpecularGlossiness } from "./merge-textures.ts";

/** Offers to pack textures that can share one file. */
export function TextureMerges({ editor, object: material }: { editor: EditorWindow; object: PBRMaterial }) {
	const isSearching = useIsSearching();
	// This group has two slots and needs both, hence the test for exactly 2 below; of the three
	// ORM slots, two are enough.
	const specular = listMergeable({
		"Reflectivity Texture": material.reflectivityTexture,
		"Micro Surface Texture": material.microSurfaceTexture,
	});
	const orm = listMergeable({
		"Ambient Texture": material.ambientTexture,
		"Metallic Texture": material.metallicTexture,
		"Metallic Reflectance Texture": material.metallicReflectanceTexture,
	});
	// One texture alone leaves nothing to combine. With 1 specular and 2 ORM names the panel
	// stays, but shows the ORM offer alone.
	if (isSearching || (specular.length < 2 && orm.length < 2)) {
		return null;
	}
	return (
		<div className="flex flex-col gap-2 rounded-md bg-selection p-2">
			<h4 className="px-1 font-semibold">Optimizations available</h4>
			{specular.length === 2 && (
				<Offer
					result="Specular Roughness"
					textures={specular}
					editor={editor}
					merge={() => mergeIntoSpecularGlossiness(editor, material)}
				/>
			)}
			{orm.length >= 2 && <Offer result="ORM" textures={orm} editor={editor} merge={() => mergeIntoOrm(editor, material)} />}
		</div>
	);
}

/**
 * Returns the labels, not the textures, since an offer just prints them; the merge functions take
 * the material itself.
 */
const listMergeable = (slots: Record<string, unknown>) => Object.keys(slots).filter((name) => getMergeable(slots[name]));

interface OfferProps {
	editor: EditorWindow;
	result: string;
	textures: string[];
	merge: () => Promise<boolean>;
}

function Offer({ editor, result, textures, merge }: OfferProps) {
	const [isRunning, setRunning] = useState(false);
	// The button is disabled while the merge runs, so a second click cannot start it again on the
	// same textures.
	const run = async () => {
		setRunning(true);
		try {
			await merge();
		} catch (error) {
			tellFailure(editor, error, "The textures could not be combined: ");
		} finally {
			// Runs after a failure too; otherwise the button would stay disabled and the merge
			// could not be tried again.
			setRunning(false);
		}
	};
	return (
		<EditorInspectorBlockField>
			<p>
				Textures can be combined into a single {result} texture to optimize performance and resource consumption. Mergable textures are:
			</p>
			<ul className="list-disc pl-5">
				{textures.map((name) => (
					<li key={name}>{name}</li>
				))}
			</ul>
			<Button variant="secondary" className="h-auto min-h-7 whitespace-normal" disabled={isRunning} onClick={() => void run()}>
				Create and assign {result} texture
			</Button>
		</EditorInspectorBlockField>
	);
}
