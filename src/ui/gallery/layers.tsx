/*
 * Draws samples of the widgets that open above the page, such as menus, popovers, dialogs and
 * notices, and records what the user answers. A button that asks a question hands the promise of
 * its answer to keep, which pushes the settled value into the shared answers array, while entries
 * of the palette push their value there directly. The array is therefore in the order of the
 * answers, not of the questions, and it grows until takeAnswers empties it. The palette content is
 * drawn twice from one function, once in a dialog opened by state and once in place.
 */
import { Box, Copy, Info, Lightbulb, Settings, Trash2 } from "lucide-react";
import { useState } from "react";
import { Button } from "../button.tsx";
import { Command, CommandDialog, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from "../command.tsx";
import {
	ContextMenu,
	ContextMenuContent,
	ContextMenuItem,
	ContextMenuSeparator,
	ContextMenuSub,
	ContextMenuSubContent,
	ContextMenuSubTrigger,
	ContextMenuTrigger,
} from "../context-menu.tsx";
import {
	Dialog,
	DialogContent,
	DialogFooter,
	DialogHeader,
	DialogTitle,
	DialogTrigger,
	showAlert,
	showConfirm,
	showDialog,
	showPrompt,
} from "../dialog.tsx";
import {
	DropdownMenu,
	DropdownMenuCheckboxItem,
	DropdownMenuContent,
	DropdownMenuItem,
	DropdownMenuLabel,
	DropdownMenuRadioGroup,
	DropdownMenuRadioItem,
	DropdownMenuSeparator,
	DropdownMenuShortcut,
	DropdownMenuTrigger,
} from "../dropdown-menu.tsx";
import { HoverCard, HoverCardContent, HoverCardTrigger } from "../hover-card.tsx";
import {
	Menubar,
	MenubarContent,
	MenubarItem,
	MenubarMenu,
	MenubarSeparator,
	MenubarShortcut,
	MenubarSub,
	MenubarSubContent,
	MenubarSubTrigger,
	MenubarTrigger,
} from "../menubar.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../popover.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../select.tsx";
import { Switch } from "../switch.tsx";
import { Textarea } from "../textarea.tsx";
import { toast } from "../toaster.tsx";
import { Tooltip, TooltipContent, TooltipTrigger } from "../tooltip.tsx";
import { Sample } from "./sample.tsx";

/** The answers to the page's questions, for its tests. */
export const answers: unknown[] = [];

/**
 * Waits first and pushes afterwards, so a question that is still open leaves the array untouched,
 * and a test can tell unanswered from answered. Each settled question adds one entry, also where
 * the value is false or null, as for a cancelled prompt. The click handlers put void before the
 * call because nothing waits for it; if the question's promise were rejected, no entry would be
 * added.
 */
const keep = async (answer: Promise<unknown>) => {
	// The array is looked up before the wait and filled after it. That works because takeAnswers
	// empties it in place with splice; were it replaced by a new array, a late answer would land
	// in the old one.
	answers.push(await answer);
};

/**
 * Built once at load and shared by both palettes, so a render doesn't make the names again. They
 * run from Mesh 0 to Mesh 4999. The search test relies on 4242 being among them and on no second
 * name containing those digits, which a list reaching 14242 would break.
 */
const entities = Array.from({ length: 5000 }, (_, index) => `Mesh ${index}`);

/**
 * Labels and titles here are what the page tests look for, so changing a text can break a test.
 * Only the palette's open state is held here; the other menus and layers get no open state from
 * this component. The checked and radio entries have fixed values and no handlers, so they show a
 * state rather than keep one. The inner context menu lies within the trigger of the outer one on
 * purpose: a right click on it reaches both, and just the inner may open.
 */
export function LayerSamples() {
	// The palette is opened by an ordinary button outside its dialog, so the state has to live
	// above both. The dialog gets the same setter, as it must be able to report its own closing,
	// for example after Escape; otherwise the state would stay true.
	const [isPaletteOpen, setPaletteOpen] = useState(false);
	return (
		<>
			<Sample title="Menus">
				<Menubar>
					<MenubarMenu>
						<MenubarTrigger>File</MenubarTrigger>
						<MenubarContent>
							<MenubarItem>
								Open Project <MenubarShortcut>CTRL+O</MenubarShortcut>
							</MenubarItem>
							<MenubarSeparator />
							<MenubarItem>
								Save <MenubarShortcut>CTRL+S</MenubarShortcut>
							</MenubarItem>
							<MenubarItem disabled>Open in Code Editor</MenubarItem>
							<MenubarSub>
								<MenubarSubTrigger>Screenshot</MenubarSubTrigger>
								<MenubarSubContent>
									<MenubarItem>720p</MenubarItem>
								</MenubarSubContent>
							</MenubarSub>
						</MenubarContent>
					</MenubarMenu>
					<MenubarMenu>
						<MenubarTrigger>Edit</MenubarTrigger>
						<MenubarContent>
							<MenubarItem>Undo</MenubarItem>
						</MenubarContent>
					</MenubarMenu>
				</Menubar>
				<DropdownMenu>
					<DropdownMenuTrigger asChild>
						<Button variant="outline">
							<Settings /> Options
						</Button>
					</DropdownMenuTrigger>
					<DropdownMenuContent>
						<DropdownMenuLabel>Render</DropdownMenuLabel>
						<DropdownMenuCheckboxItem checked>Shadows enabled</DropdownMenuCheckboxItem>
						<DropdownMenuCheckboxItem>Lights enabled</DropdownMenuCheckboxItem>
						<DropdownMenuSeparator />
						<DropdownMenuRadioGroup value="fit">
							<DropdownMenuRadioItem value="fit">Fit</DropdownMenuRadioItem>
							<DropdownMenuRadioItem value="720p">720p</DropdownMenuRadioItem>
						</DropdownMenuRadioGroup>
						<DropdownMenuSeparator />
						<DropdownMenuItem onClick={() => void keep(showConfirm("Remove Material", "Are you sure?"))}>
							<Trash2 /> Remove <DropdownMenuShortcut>DEL</DropdownMenuShortcut>
						</DropdownMenuItem>
					</DropdownMenuContent>
				</DropdownMenu>
				<ContextMenu>
					<ContextMenuTrigger asChild>
						<div className="grid h-12 grow place-content-center rounded-md border border-dashed text-muted-foreground">
							<span>Outer</span>
							<ContextMenu>
								<ContextMenuTrigger className="rounded-md bg-accent px-2">Inner</ContextMenuTrigger>
								<ContextMenuContent>
									<ContextMenuItem>Inner action</ContextMenuItem>
								</ContextMenuContent>
							</ContextMenu>
						</div>
					</ContextMenuTrigger>
					<ContextMenuContent>
						<ContextMenuItem>
							<Copy /> Copy
						</ContextMenuItem>
						<ContextMenuSeparator />
						<ContextMenuSub>
							<ContextMenuSubTrigger>Add</ContextMenuSubTrigger>
							<ContextMenuSubContent>
								<ContextMenuItem>Box Mesh</ContextMenuItem>
							</ContextMenuSubContent>
						</ContextMenuSub>
					</ContextMenuContent>
				</ContextMenu>
			</Sample>
			<Sample title="Layers">
				<Popover>
					<PopoverTrigger asChild>
						<Button variant="outline">Popover</Button>
					</PopoverTrigger>
					<PopoverContent>Any content, anchored to its button.</PopoverContent>
				</Popover>
				<Tooltip>
					<TooltipTrigger asChild>
						<Button variant="outline">Tooltip</Button>
					</TooltipTrigger>
					<TooltipContent>Opens without delay</TooltipContent>
				</Tooltip>
				<HoverCard>
					<HoverCardTrigger asChild>
						<Button variant="outline">Hover card</Button>
					</HoverCardTrigger>
					<HoverCardContent>The object is locked, meaning it cannot be modified in the inspector.</HoverCardContent>
				</HoverCard>
				<Select defaultValue="box">
					<SelectTrigger aria-label="Shape" className="w-36">
						<SelectValue placeholder="Select Value..." />
					</SelectTrigger>
					<SelectContent>
						<SelectItem value="box">
							<Box /> Box
						</SelectItem>
						<SelectItem value="light">
							<Lightbulb /> Light
						</SelectItem>
						<SelectItem value="none" disabled>
							Disabled
						</SelectItem>
					</SelectContent>
				</Select>
				<Dialog>
					<DialogTrigger asChild>
						<Button variant="outline">Dialog</Button>
					</DialogTrigger>
					<DialogContent>
						<DialogHeader>
							<DialogTitle>Preferences</DialogTitle>
						</DialogHeader>
						Any content.
						<DialogFooter>
							<Button>Apply</Button>
						</DialogFooter>
					</DialogContent>
				</Dialog>
				<Button variant="outline" onClick={() => setPaletteOpen(true)}>
					Palette
				</Button>
				<CommandDialog open={isPaletteOpen} onOpenChange={setPaletteOpen}>
					<PaletteContent />
				</CommandDialog>
			</Sample>
			<Sample title="Questions">
				<Button variant="outline" onClick={() => void keep(showAlert("Can't assign asset", "The file is no image.").wait())}>
					Alert
				</Button>
				<Button
					variant="outline"
					onClick={() =>
						void keep(
							showConfirm("Save Current Scene?", "Its changes are lost otherwise.", { cancelText: "Don't Save", confirmText: "Save" }),
						)
					}
				>
					Confirm
				</Button>
				<Button
					variant="outline"
					onClick={() => {
						// Made anew at each click. Neither control gets a value or a handler, so
						// what is entered in them is no part of the answer. They are here for
						// their keys: Enter in the text area has to make a new line, while Enter
						// on the switch has to confirm.
						const options = (
							<div>
								<Switch aria-label="Share Geometry" />
								<Textarea aria-label="Notes" />
							</div>
						);
						// With isHarmless the focus begins on Clone, and Enter confirms also from
						// the switch. The Confirm sample above lacks it: there the focus begins on
						// Don't Save, and Enter answers false.
						void keep(showConfirm("Clone options", options, { asChild: true, confirmText: "Clone", isHarmless: true }));
					}}
				>
					Harmless
				</Button>
				<Button variant="outline" onClick={() => void keep(showPrompt("Scene Name", "Enter a name for the new scene:", "New Scene"))}>
					Prompt
				</Button>
				<Button variant="outline" onClick={() => void keep(showDialog("Apply texture", <div>Any content</div>, true).wait())}>
					Free dialog
				</Button>
			</Sample>
			<Sample title="Notices">
				{(["info", "success", "warning", "error"] as const).map((kind) => (
					<Button
						key={kind}
						variant="outline"
						onClick={() => toast[kind](`A notice of kind ${kind}`, { description: "With a description" })}
					>
						{kind}
					</Button>
				))}
				<Button
					variant="outline"
					onClick={() =>
						toast("Update available", { id: "update", duration: Number.POSITIVE_INFINITY, action: { label: "Reload", onClick: () => {} } })
					}
				>
					<Info /> with action
				</Button>
			</Sample>
			<Sample title="Command menu">
				<Command className="rounded-lg border bg-popover">
					<PaletteContent />
				</Command>
			</Sample>
		</>
	);
}

/** A function that returns the parts, so that the list can read them. */
function PaletteContent() {
	// The mesh values have a space at both ends to prove that they come back untrimmed: choosing
	// Mesh 4242 pushes " Mesh 4242 ". The disabled entry lies between Save Project and the first
	// mesh, so one ArrowDown from the top has to skip it. It also contains the word mesh, which
	// makes a search for that word show whether the group with the better match moves up.
	return (
		<>
			<CommandInput placeholder="Type a command or search..." />
			<CommandList>
				<CommandEmpty>No results found.</CommandEmpty>
				<CommandGroup heading="Commands">
					<CommandItem onSelect={(value) => answers.push(value)}>Save Project</CommandItem>
					<CommandItem disabled>Generate Mesh</CommandItem>
				</CommandGroup>
				<CommandGroup heading="Hierarchy">
					{entities.map((name) => (
						<CommandItem key={name} value={` ${name} `} onSelect={(value) => answers.push(value)}>
							<Box /> {name}
						</CommandItem>
					))}
				</CommandGroup>
			</CommandList>
		</>
	);
}
