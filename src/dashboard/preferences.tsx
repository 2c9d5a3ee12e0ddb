/*
 * Shows the preferences, each of which is applied as soon as it is changed, so the dialog has a
 * Close button and nothing to confirm. The switch belongs to the parent: it reports a change and
 * shows the value that is handed back. The terminal is handled here instead, is offered only on
 * Windows, and goes straight to local storage.
 */
import { application, files } from "desktop-shell/page";
import { useState } from "react";
import { tryGetTerminalFromLocalStorage, trySetTerminalInLocalStorage } from "../tools/local-storage.ts";
import { Button } from "../ui/button.tsx";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from "../ui/dialog.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../ui/select.tsx";
import { Separator } from "../ui/separator.tsx";
import { Switch } from "../ui/switch.tsx";

export interface DashboardPreferencesProps {
	open: boolean;
	closeDashboardOnProjectOpen: boolean;
	onClose: () => void;
	onCloseDashboardOnProjectOpenChanged: (enabled: boolean) => void;
}

export default function DashboardPreferences(props: DashboardPreferencesProps) {
	const { open, closeDashboardOnProjectOpen, onClose, onCloseDashboardOnProjectOpenChanged } = props;
	return (
		<Dialog open={open} onOpenChange={(isOpen) => !isOpen && onClose()}>
			<DialogContent className="max-w-lg" showCloseButton={false}>
				<DialogHeader>
					<DialogTitle>Preferences</DialogTitle>
				</DialogHeader>
				<div className="flex flex-col gap-3">
					<p className="text-muted-foreground">
						If disabled, the dashboard will stay open when a project starts.
						<br />
						If enabled, the dashboard will close when a project starts and reopen after the project is closed.
					</p>
					<label className="flex cursor-pointer items-center justify-between gap-4 rounded-md px-2 py-2 hover:bg-accent">
						Close dashboard on project open
						<Switch checked={closeDashboardOnProjectOpen} onCheckedChange={onCloseDashboardOnProjectOpenChanged} />
					</label>
					{application.platform === "win32" && <TerminalPreference />}
				</div>
				<DialogFooter>
					<Button variant="secondary" onClick={onClose}>
						Close
					</Button>
				</DialogFooter>
			</DialogContent>
		</Dialog>
	);
}

/** The shells that come with Windows, if they are in their usual folders. */
function findWindowsTerminals(): { label: string; value: string }[] {
	// If neither variable is set, no path can be built, and "Automatic" is the only entry.
	const root = application.env.SystemRoot ?? application.env.WINDIR;
	const shells = [
		{ label: "CMD.exe", file: "System32/cmd.exe" },
		{ label: "PowerShell.exe", file: "System32/WindowsPowerShell/v1.0/powershell.exe" },
	];
	// "Automatic" stands outside the filtered part because it isn't a file and would fail the
	// check for existence. With the root "C:\Windows", the first shell becomes
	// "C:\Windows\System32\cmd.exe".
	return [
		{ label: "Automatic", value: "Automatic" },
		...(root ? shells : [])
			// With the system's own separators, as the main process compares it with `COMSPEC`.
			.map(({ label, file }) => ({ label, value: `${root}\\${file.replaceAll("/", "\\")}` }))
			.filter(({ value }) => files.existsSync(value)),
	];
}

function TerminalPreference() {
	// The function itself is passed, not its result, so React calls it for the first render only
	// and a new choice doesn't check the disk again.
	const [terminals] = useState(findWindowsTerminals);
	// Turns null into undefined, which the select takes as no choice, so the placeholder shows
	// until a terminal is picked.
	const [chosen, setChosen] = useState(tryGetTerminalFromLocalStorage() ?? undefined);
	return (
		<>
			<Separator />
			<p className="text-muted-foreground">
				By default, PowerShell may be used as the default terminal on Windows. PowerShell disables script execution by default which can
				cause issues using the Korvale Editor. You can change the default terminal to CMD to avoid these issues.
			</p>
			<div className="flex items-center justify-between gap-4 px-2">
				Terminal
				<Select
					value={chosen}
					onValueChange={(value) => {
						// Saved at once; the state below only makes the select show the new
						// choice.
						trySetTerminalInLocalStorage(value);
						setChosen(value);
					}}
				>
					<SelectTrigger className="w-56" aria-label="Terminal">
						<SelectValue placeholder="Choose Terminal..." />
					</SelectTrigger>
					<SelectContent>
						{terminals.map(({ label, value }) => (
							<SelectItem key={value} value={value}>
								{label}
							</SelectItem>
						))}
					</SelectContent>
				</Select>
			</div>
		</>
	);
}
