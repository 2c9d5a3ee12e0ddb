/** Lets scripts in the page use the editor as `benchEditor`. React keeps its components in a tree; the editor's root is the first with a layout. */
export const takeEditor = (page) =>
	page.evaluate(() => {
		const main = document.getElementById("korvale-editor-main-div");
		const key = Object.keys(main).find((name) => name.startsWith("__reactContainer"));
		for (let fiber = main[key]; fiber; fiber = fiber.child) {
			if (fiber.stateNode?.layout) {
				window.benchEditor = fiber.stateNode;
				return;
			}
		}
		throw new Error("The editor was not found.");
	});
