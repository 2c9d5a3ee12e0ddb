import type { DragEvent } from "react";
import { applyAssets } from "../../../assets/drop.ts";
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from "../../../ui/context-menu.tsx";
import { MenuGroups } from "../../../ui/menu-groups.tsx";
import { explainForeignDrop, graphNodeDragType, readDroppedAssets } from "../../dragged.ts";
import { setNewParentForGraphSelectedNodes } from "../../edits/reparent.ts";
import type { Editor } from "../../main.tsx";
import { tellFailure } from "../../tell-failure.ts";
import { getAddEntry } from "./add-entry.ts";

/** The space below the rows represents the top level of the scene: whatever is dropped or added here has no parent. */
export function GraphEmptyArea({ editor, notice }: { editor: Editor; notice: string | null }) {
	const drop = (event: DragEvent) => {
		event.preventDefault();
		explainForeignDrop(event);
		const { scene } = editor.layout.preview;
		if (scene && event.dataTransfer.types.includes(graphNodeDragType)) {
			setNewParentForGraphSelectedNodes(editor, scene, event.shiftKey);
		} else if (scene) {
			applyAssets(editor, scene, readDroppedAssets(editor, event), { onEmptyArea: true });
		}
	};
	return (
		<ContextMenu>
			<ContextMenuTrigger asChild>
				<div data-testid="graph-empty-area" className="min-h-20 flex-1" onDragOver={(event) => event.preventDefault()} onDrop={drop}>
					{notice && <p className="px-2 pt-6 text-center whitespace-normal text-muted-foreground">{notice}</p>}
				</div>
			</ContextMenuTrigger>
			<ContextMenuContent>
				<AddMenu editor={editor} />
			</ContextMenuContent>
		</ContextMenu>
	);
}

/** A separate component, so that the commands are only computed when the menu opens. */
function AddMenu({ editor }: { editor: Editor }) {
	return <MenuGroups groups={[[getAddEntry(editor)]]} report={(error) => tellFailure(editor, error)} />;
}
