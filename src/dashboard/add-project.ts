import { tryAddProjectToLocalStorage } from "../tools/local-storage.ts";

/** Adds a project to the dashboard's list, or tells the user why it isn't there. */
export async function addProject(absolutePath: string): Promise<void> {
	if (!tryAddProjectToLocalStorage(absolutePath)) {
		const { toast } = await import("../ui/toaster.tsx");
		toast.error("The project could not be added: the list of projects can't be stored.");
	}
}
