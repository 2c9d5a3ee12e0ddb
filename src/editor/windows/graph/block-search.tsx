/*
 * Shows a searchable list of blocks at a point in the page, starts it with the text typed so far,
 * and asks to be closed on Escape, after a choice or on a press outside. Filtering is left to the
 * command components, which get each block's key and keywords.
 */
import { useEffect, useRef } from "react";
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from "../../../ui/command.tsx";
import type { BlockPosition } from "./arrange.ts";

interface FoundBlock {
	key: string;
	text: string;
	/** Muted, behind the text. */
	kind: string;
	/** Found by these. */
	keywords: string[];
	choose(): void;
}

export interface BlockSearchProps {
	/** Of the search field. */
	placeholder: string;
	blocks: readonly FoundBlock[];
	/** In the page. */
	at: BlockPosition;
	/** What has been typed already. */
	query: string;
	onClose(): void;
}

/** A list over the graph that gets shorter while one types. */
export function BlockSearch({ placeholder, blocks, at: { x, y }, query, onClose }: BlockSearchProps) {
	const box = useRef<HTMLDivElement>(null);
	useEffect(() => {
		// As if it had been typed here.
		const input = box.current!.querySelector("input")!;
		input.focus();
		// Inserts at the focus, so the field must have it by now. Unlike an assignment to `value`,
		// this fires an input event, from which the list learns the text. A new `onClose` would
		// run the effect again and insert the text twice, so callers must pass a stable one.
		document.execCommand("insertText", false, query);
		const close = (event: PointerEvent) => !box.current?.contains(event.target as Element) && onClose();
		// In the capture phase, so that a handler in the graph that stops the event can't keep the
		// list open.
		window.addEventListener("pointerdown", close, true);
		return () => window.removeEventListener("pointerdown", close, true);
	}, [query, onClose]);
	return (
		<div
			ref={box}
			className="fixed z-50 w-64 rounded-md border bg-popover shadow-layer"
			style={{ left: Math.min(x, window.innerWidth - 270), top: Math.min(y, window.innerHeight - 300) }}
			onKeyDown={(event) => event.key === "Escape" && onClose()}
		>
			<Command>
				<CommandInput placeholder={placeholder} />
				<CommandList className="h-60">
					<CommandEmpty>No such block.</CommandEmpty>
					<CommandGroup heading="Blocks">
						{blocks.map(({ key, text, kind, keywords, choose }) => (
							<CommandItem
								key={key}
								value={key}
								keywords={keywords}
								onSelect={() => {
									choose();
									onClose();
								}}
							>
								{text}
								<small className="ml-auto text-muted-foreground">{kind}</small>
							</CommandItem>
						))}
					</CommandGroup>
				</CommandList>
			</Command>
		</div>
	);
}
