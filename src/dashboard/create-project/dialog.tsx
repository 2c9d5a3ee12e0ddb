/*
 * Shows the form for a new project and carries out its creation: the user gives a folder, a
 * package manager and a template, and Create prepares the project, adds it to the dashboard and
 * offers to open it. The choices live in the component's state, so they outlast a closed dialog
 * for as long as the component stays mounted. Creation is a chain of awaited steps in a fixed
 * order, and an error in one of them skips the rest and ends in an alert. The package managers are
 * checked at each opening, and their results reach the select list one by one.
 */
import { paths } from "desktop-shell/page";
import { X } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { openSingleFolderDialog } from "../../tools/dialog.ts";
import { isPackageManagerAvailable } from "../../tools/process.ts";
import { reasonOf } from "../../tools/reason.ts";
import { askMainProcess, sendToMainProcess } from "../../tools/window-messages.ts";
import { Button } from "../../ui/button.tsx";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle, showAlert, showConfirm } from "../../ui/dialog.tsx";
import { Input } from "../../ui/input.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../../ui/select.tsx";
import { SpinnerUIComponent } from "../../ui/spinner.tsx";
import { addProject } from "../add-project.ts";
import { type PackageManager, packageManagers, projectFileName, setupTemplate, type Template, templates } from "./create-project.ts";

export interface DashboardCreateProjectDialogProps {
	open: boolean;
	closeDashboardOnProjectOpen: boolean;
	/** Closes the dialog and reloads the list of projects. */
	onClose: () => void;
}

/**
 * Only "available" lets a package manager be selected; the other two states disable its entry and
 * differ in the icon shown.
 */
type Availability = "processing" | "available" | "not-available";

/** If the dialog is closed, the project is still created, and the user is then asked whether to open it. */
export default function DashboardCreateProjectDialog({ open, closeDashboardOnProjectOpen, onClose }: DashboardCreateProjectDialogProps) {
	const [destination, setDestination] = useState("");
	/** The folder that was chosen in the system's dialog. */
	const [chosen, setChosen] = useState("");
	const [packageManager, setPackageManager] = useState<PackageManager>("npm");
	const [template, setTemplate] = useState<Template>(templates[0]);
	const [creating, setCreating] = useState(false);
	const availabilities = useAvailabilities(open);

	async function handleCreateProject() {
		// Replaces the form with the spinner and disables Create, so a second press can't start
		// another creation in the same folder.
		setCreating(true);
		try {
			// A typed path can hold needless parts, such as "/games/./demo". The project file's
			// path is built on the normalized folder, and the dashboard tells projects apart by
			// that path.
			const folder = paths.normalize(destination);
			const projectFile = paths.join(folder, projectFileName);
			await askMainProcess("main:prepare-project", projectFile);
			await setupTemplate(folder, template, packageManager);
			// The project is listed only after its template is set up. If an earlier step throws,
			// no entry is left for a half-made project.
			await addProject(projectFile);
			// Comes before the question, so the form is gone and the list already has the new
			// project while the user decides.
			onClose();
			const text = "Do you want to open the newly created project?";
			if (await showConfirm("Open project?", text, { confirmText: "Yes", cancelText: "No", isHarmless: true })) {
				sendToMainProcess("main:open-project", projectFile, closeDashboardOnProjectOpen);
			}
		} catch (error) {
			showAlert("An unexpected error occured", reasonOf(error));
		} finally {
			// Reached after a failure too, and otherwise only once the question has been answered.
			// The folder is cleared for the next project, while the package manager and the
			// template keep their values.
			setCreating(false);
			setDestination("");
			setChosen("");
		}
	}

	function browse() {
		// Without a chosen folder the state stays as it is, so a path that was typed before isn't
		// lost.
		const folder = openSingleFolderDialog("Select folder to create the project in");
		if (folder) {
			setDestination(folder);
			// Set here and not while typing, because it is the key of the Create button: a new key
			// at each keystroke would mount a new button and pull the focus out of the input.
			setChosen(folder);
		}
	}

	return (
		<Dialog open={open} onOpenChange={(isOpen) => !isOpen && onClose()}>
			<DialogContent className="max-w-lg" showCloseButton={false}>
				<DialogHeader>
					<DialogTitle>Create project</DialogTitle>
				</DialogHeader>
				{creating ? (
					<div className="flex h-48 flex-col items-center justify-center gap-4">
						<SpinnerUIComponent width={40} color="var(--ring)" secondaryColor="var(--input)" />
						Creating project...
					</div>
				) : (
					<div className="flex h-48 flex-col gap-4">
						<Choice text="Select the folder where to create the project.">
							<div className="flex gap-2">
								{/* Some systems can't show the dialog: there is no display, or a company forbids it. */}
								<Input
									value={destination}
									onChange={({ target }) => setDestination(target.value)}
									placeholder="Folder path..."
									aria-label="Folder"
								/>
								<Button autoFocus variant="secondary" onClick={browse}>
									Browse...
								</Button>
							</div>
						</Choice>
						<Choice text="Package manager">
							<Select value={packageManager} onValueChange={(value) => setPackageManager(value as PackageManager)}>
								<SelectTrigger aria-label="Package manager">
									<SelectValue placeholder="Package manager" />
								</SelectTrigger>
								<SelectContent>{packageManagers.map((name) => getPackageManagerSelectItem(name, availabilities[name]))}</SelectContent>
							</Select>
						</Choice>
						<Choice text="Template">
							<Select value={template} onValueChange={(value) => setTemplate(value as Template)}>
								<SelectTrigger aria-label="Template">
									<SelectValue placeholder="Template" />
								</SelectTrigger>
								<SelectContent>
									{templates.map((name) => (
										<SelectItem key={name} value={name}>
											{name}
										</SelectItem>
									))}
								</SelectContent>
							</Select>
						</Choice>
					</div>
				)}
				<DialogFooter>
					{/* A chosen folder makes a new button, which takes the focus: Enter then creates the project. */}
					<Button
						key={chosen}
						autoFocus={chosen !== ""}
						disabled={!paths.isAbsolute(destination) || creating}
						onClick={handleCreateProject}
					>
						Create
					</Button>
				</DialogFooter>
			</DialogContent>
		</Dialog>
	);
}

/**
 * The caption is plain text that isn't tied to the control below it, so the controls inside need
 * an `aria-label` or a text of their own.
 */
function Choice({ text, children }: { text: string; children: ReactNode }) {
	return (
		<div className="flex flex-col gap-1.5">
			<div className="text-muted-foreground">{text}</div>
			{children}
		</div>
	);
}

/**
 * Called as a plain function inside `map`, not used as a component, so the `key` has to be set on
 * the element that it returns.
 */
function getPackageManagerSelectItem(packageManager: PackageManager, availability: Availability) {
	return (
		<SelectItem key={packageManager} value={packageManager} disabled={availability !== "available"}>
			{availability === "processing" && <SpinnerUIComponent width={14} color="var(--ring)" secondaryColor="var(--input)" />}
			{availability === "not-available" && <X aria-label="Not available" className="size-4 text-danger" />}
			<span>{packageManager}</span>
		</SelectItem>
	);
}

/** Checks again each time the dialog opens. Until then, the previous result is used. */
function useAvailabilities(open: boolean): Record<PackageManager, Availability> {
	// The type demands an entry for each package manager, so one that is added to `PackageManager`
	// but not here doesn't compile.
	const [availabilities, setAvailabilities] = useState<Record<PackageManager, Availability>>({
		npm: "processing",
		yarn: "processing",
		pnpm: "processing",
		bun: "processing",
	});
	useEffect(() => {
		// While the dialog is closed the loop has nothing to go through, so closing it starts no
		// checks.
		for (const name of open ? packageManagers : []) {
			// The checks run side by side and finish in any order. Each one builds on the latest
			// state: if yarn's answer arrives after npm's, spreading the state of the first render
			// would set npm back to "processing".
			void isPackageManagerAvailable(name).then((isAvailable) =>
				setAvailabilities((known) => ({ ...known, [name]: isAvailable ? "available" : "not-available" })),
			);
		}
	}, [open]);
	return availabilities;
}
