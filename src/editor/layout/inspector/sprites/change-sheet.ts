import { serializeSpriteManager } from "korvale-editor-tools";
import type { SpriteManagerNode, SpriteSheet } from "../../../../kinds/sprites/sprite-manager-node.ts";
import { toast } from "../../../../ui/toaster.tsx";
import { runEdit } from "../../../edits/edit.ts";

/** The sprites that are placed already, if they can show cells of the new sheet: an atlas has named frames, an image numbered cells. */
const listPlaced = ({ sheet }: SpriteManagerNode, isPacked: boolean) =>
	sheet && (sheet.atlasPath !== null) === isPacked ? serializeSpriteManager(sheet.manager) : null;

/** Cuts the sprites from another image, or removes them. */
export function changeImage(node: SpriteManagerNode, path: string | null): void {
	changeSheet(node, path === null ? null : node.createSheet(path, listPlaced(node, false)));
}

/** If the atlas can't be read, this rejects, and the node keeps the one that it has. */
export async function changeAtlas(node: SpriteManagerNode, path: string): Promise<void> {
	const sheet = await node.createPackedSheet(path, listPlaced(node, true));
	if (sheet) {
		changeSheet(node, sheet);
	}
}

/** Undo restores the previous sheet with the same sprites. */
function changeSheet(node: SpriteManagerNode, sheet: SpriteSheet | null): void {
	const former = node.sheet;
	const placed = sheet?.manager.sprites.length ?? 0;
	let isChanged = false;
	const take = (next: SpriteSheet | null, isDone: boolean) => () => {
		node.sheet = next;
		isChanged = isDone;
	};
	runEdit({
		objects: [node],
		kept: [former, sheet].filter((kept) => kept !== null),
		redo: take(sheet, true),
		undo: () => {
			take(former, false)();
			if (sheet && sheet.manager.sprites.length > placed) {
				toast.info(`Sprites that were placed in "${node.name}" since went with their sheet. Redo brings them back.`);
			}
		},
		onLost: () => (isChanged ? former : sheet)?.manager.dispose(),
	});
}
