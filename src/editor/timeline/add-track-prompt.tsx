import { AlertDialogAction, AlertDialogCancel } from "../../ui/alert-dialog.tsx";
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList, CommandQuery } from "../../ui/command.tsx";
import { openLayer } from "../../ui/show-dialog.tsx";
import { getAllAnimatableProperties } from "./animatable-properties.ts";

/**
 * Asks which property of an object a new track is to animate. Resolves with a path: a suggested one, or the typed text as it
 * is, which may be empty or lead nowhere; with null when cancelled.
 */
export function showAddTrackPrompt(animatable: object): Promise<string | null> {
	return new Promise((resolve) => {
		openLayer(({ close }) => {
			let field: HTMLInputElement | null = null;
			const answer = (path: string | null) => {
				close();
				resolve(path);
			};
			return {
				title: "Add new Track",
				asChild: true,
				body: (
					<div className="w-md max-w-full">
						<EditorAnimationAddTrackPrompt
							animatable={animatable}
							onChoose={answer}
							ref={(input) => {
								field = input ?? field;
							}}
						/>
					</div>
				),
				fitsContent: true,
				onEscape: () => answer(null),
				footer: (
					<>
						<AlertDialogCancel onClick={() => answer(null)}>Cancel</AlertDialogCancel>
						<AlertDialogAction data-first onClick={() => answer(field?.value ?? "")}>
							Continue
						</AlertDialogAction>
					</>
				),
			};
		});
	});
}

interface PromptProps {
	animatable: object;
	onChoose(path: string): void;
	/** The search field. */
	ref: React.Ref<HTMLInputElement>;
}

function EditorAnimationAddTrackPrompt({ animatable, onChoose, ref }: PromptProps) {
	return (
		<Command className="overflow-hidden rounded-md border">
			<CommandInput ref={ref} placeholder="Search for a property to animate..." />
			<CommandList className="h-72">
				<CommandEmpty>
					Animate "<CommandQuery />"
				</CommandEmpty>
				<CommandGroup heading="Suggestions">
					{getAllAnimatableProperties(animatable).map((path) => (
						<CommandItem key={path} value={path} onSelect={onChoose}>
							{path}
						</CommandItem>
					))}
				</CommandGroup>
			</CommandList>
		</Command>
	);
}
