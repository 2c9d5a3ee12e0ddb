/*
 * Shows the dialog for the download folder and the sign-ins of the marketplaces. The folder is
 * held in state for display and stored with each change, so closing the dialog has nothing left to
 * save. Whether someone is signed in is read from the providers while drawing, which is why their
 * changes have to trigger a redraw.
 */
import { paths } from "desktop-shell/page";
import { Check, FolderOpen, X } from "lucide-react";
import { useEffect, useState } from "react";
import { openSingleFolderDialog } from "../tools/dialog.ts";
import { askMainProcess } from "../tools/window-messages.ts";
import { AlertDialogCancel } from "../ui/alert-dialog.tsx";
import { Button } from "../ui/button.tsx";
import { Input } from "../ui/input.tsx";
import { Separator } from "../ui/separator.tsx";
import { openLayer } from "../ui/show-dialog.tsx";
import { useRedraw } from "../ui/use-redraw.ts";
import { SignInButton } from "./asset-details.tsx";
import { getDownloadRoot, getRootFolder, isOnServer, setDownloadRoot } from "./download-root.ts";
import type { MarketplaceProvider } from "./provider.ts";

export const openMarketplaceSettings = (providers: readonly MarketplaceProvider[], projectPath: string): unknown =>
	openLayer(({ close }) => ({
		title: "Marketplace Settings",
		asChild: true,
		body: <Settings providers={providers} projectPath={projectPath} />,
		footer: (
			<AlertDialogCancel data-first onClick={close}>
				Close
			</AlertDialogCancel>
		),
		onEscape: close,
	}));

function Settings({ providers, projectPath }: { providers: readonly MarketplaceProvider[]; projectPath: string }) {
	// Read once, when the dialog opens; afterwards `change` keeps the state and the stored value
	// equal.
	const [root, setRoot] = useState(() => getDownloadRoot(projectPath));
	const redraw = useRedraw();
	// A sign-in ends outside this component, in the browser, so without these subscriptions the
	// dialog would go on showing "Not logged in". They end when the dialog closes or gets other
	// providers.
	useEffect(() => {
		const ends = providers.map((provider) => provider.onSettingsChanged(redraw));
		return () => {
			for (const end of ends) {
				end();
			}
		};
	}, [providers, redraw]);
	// Runs for each typed character as well as for a folder chosen in the dialog.
	const change = (root: string) => {
		setRoot(root);
		setDownloadRoot(projectPath, root);
	};
	// What the hint below displays: an empty path or one on a server falls back to "assets",
	// giving "[ProjectRoot]/assets/[Provider]/[AssetID]".
	const shown = (!isOnServer(root) && root) || "assets";
	// The warning about "assets" tests an invented child, "any", of the download folder, so
	// choosing the folder "assets" itself raises no warning. Only providers with a `login` get a
	// section, and logging out means setting an empty token.
	return (
		<div className="flex flex-col gap-3">
			<h4 className="font-semibold">Global Settings</h4>
			<label className="flex flex-col gap-1">
				Download Path
				<span className="flex gap-2">
					<Input value={root} placeholder="e.g., assets/marketplace" onChange={({ currentTarget }) => change(currentTarget.value)} />
					<Button
						variant="secondary"
						size="icon"
						title="Browse"
						onClick={() => {
							const folder = openSingleFolderDialog("Select Download Path");
							// Cancelling selects no folder and leaves the path as it was.
							if (folder) {
								change(folder);
								// The choice is kept for the next start.
								void askMainProcess("main:allow-downloads", folder, false);
							}
						}}
					>
						<FolderOpen />
					</Button>
				</span>
			</label>
			<p className="whitespace-normal wrap-anywhere text-muted-foreground">
				{isOnServer(root) ? "Folders of other computers need a drive letter. Until then, assets" : "Assets"} will be downloaded to{" "}
				{paths.isAbsolute(shown) ? "" : "[ProjectRoot]/"}
				{shown}/[Provider]/[AssetID]
			</p>
			{!paths.isInside(paths.join(paths.dirname(projectPath), "assets"), paths.join(getRootFolder(projectPath), "any")) && (
				<p className="whitespace-normal">Games only contain files from the folder "assets".</p>
			)}
			{providers
				.filter((provider) => provider.login)
				.map((provider) => (
					<section key={provider.id} className="flex flex-col gap-2">
						<Separator />
						<h4 className="font-semibold">{provider.title} Settings</h4>
						Authentication
						<div className="flex items-center justify-between gap-2">
							<span className="flex items-center gap-1">
								{provider.isAuthenticated ? <Check className="size-4 text-success" /> : <X className="size-4 text-danger" />}
								{provider.isAuthenticated ? "Logged in" : "Not logged in"}
							</span>
							{provider.isAuthenticated ? (
								<Button variant="secondary" onClick={() => provider.onSettingChanged("token", "")}>
									Logout
								</Button>
							) : (
								<SignInButton provider={provider}>Login with {provider.title}</SignInButton>
							)}
						</div>
					</section>
				))}
		</div>
	);
}
