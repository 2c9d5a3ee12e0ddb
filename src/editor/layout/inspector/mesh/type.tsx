import type { AbstractMesh } from "korvale";
import { SquareArrowOutUpRight } from "lucide-react";
import { isInstancedMesh } from "../../../../tools/guards/nodes.ts";
import { Button } from "../../../../ui/button.tsx";
import type { EditorWindow } from "../../../editor-window.ts";
import { selectObject } from "../../../edits/select-object.ts";

/** For an instance, a link to its source mesh. */
export const describeType = (mesh: AbstractMesh, editor: EditorWindow) =>
	isInstancedMesh(mesh) ? (
		<span className="flex items-center gap-1">
			{mesh.getClassName()}
			<Button
				variant="ghost"
				size="icon"
				className="size-5"
				aria-label="Select source mesh"
				onClick={() => selectObject(editor, mesh.sourceMesh)}
			>
				<SquareArrowOutUpRight className="size-3.5" />
			</Button>
		</span>
	) : (
		mesh.getClassName()
	);
