import { files } from "desktop-shell/page";
import { type DialogOptions, saveSingleFileDialog } from "../../../../tools/dialog.ts";
import { reasonOf } from "../../../../tools/reason.ts";
import { AlertDialogAction, AlertDialogCancel } from "../../../../ui/alert-dialog.tsx";
import { openLayer } from "../../../../ui/show-dialog.tsx";

type Answer = "again" | "elsewhere" | "discard";

/**
 * Moves a finished video to its destination. That may hold a former one which a player has locked, so the user decides what becomes
 * of a night's work. Returns where it is now; null if it was discarded.
 */
export async function putInPlace(video: string, options: DialogOptions & { defaultPath: string }): Promise<string | null> {
	let destination = options.defaultPath;
	for (;;) {
		try {
			// Another place may be on another disk.
			await (destination === options.defaultPath ? files.rename(video, destination) : files.copy(video, destination));
			return destination;
		} catch (error) {
			const answer = await ask(destination, reasonOf(error));
			if (answer === "discard") {
				return null;
			}
			destination = (answer === "elsewhere" && saveSingleFileDialog(options)) || destination;
		}
	}
}

const ask = (destination: string, reason: string): Promise<Answer> =>
	new Promise((resolve) => {
		openLayer(({ close }) => {
			const answer = (choice: Answer) => () => {
				close();
				resolve(choice);
			};
			return {
				title: "The finished video can't be saved",
				body: `"${destination}" can't be written. Perhaps a player shows the former video. ${reason}`,
				isUnexpected: true,
				footer: (
					<>
						<AlertDialogCancel onClick={answer("discard")}>Discard</AlertDialogCancel>
						<AlertDialogCancel onClick={answer("elsewhere")}>Save as...</AlertDialogCancel>
						<AlertDialogAction onClick={answer("again")}>Try again</AlertDialogAction>
					</>
				),
			};
		});
	});
