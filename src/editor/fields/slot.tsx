import { Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "../../ui/button.tsx";
import type { useDropZone } from "../dragged.ts";
import { FieldControls, FieldRow } from "./field-row.tsx";

export interface SlotProps {
	/** For screen readers. */
	name: string;
	label?: ReactNode;
	tooltip?: ReactNode;
	/** The name of its content. */
	text: string | undefined;
	zone: ReturnType<typeof useDropZone>;
	onClear: () => void;
	/** Another way to fill it, such as a button. */
	button?: ReactNode;
}

/** A slot for one dragged object or file: shows its name, and a button that clears it. */
export function Slot({ name, label, tooltip, text, zone, onClear, button }: SlotProps) {
	return (
		<FieldRow label={label} tooltip={tooltip}>
			<FieldControls>
				<output
					aria-label={name}
					title={text}
					className={`field h-6 min-w-0 flex-1 truncate px-2 text-sm leading-6 transition-transform ${
						text ? "" : "text-muted-foreground"
					} ${zone.isOver ? "scale-105 bg-selection outline-ring" : ""}`}
					{...zone.handlers}
				>
					{text ?? "None"}
				</output>
				{button}
				<Button variant="ghost" size="icon" className="size-6" aria-label={`Clear ${name}`} onClick={onClear}>
					<Trash2 className="size-3.5" />
				</Button>
			</FieldControls>
		</FieldRow>
	);
}
