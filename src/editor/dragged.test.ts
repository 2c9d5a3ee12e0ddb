/*
 * Feeds hand-made drag events to both readers of a drop: `readDragged` gets only a text,
 * `explainForeignDrop` only a list of data types.
 */
import { expect, test, vi } from "vitest";
import { toast } from "../ui/toaster.tsx";
import { assetsDragType, explainForeignDrop, graphNodeDragType, readDragged } from "./dragged.ts";

const read = (text: string, type = graphNodeDragType) => readDragged({ dataTransfer: { getData: () => text } as never }, type); // all that is read

test("a sprite among dragged rows, which is known by a number, doesn't cost the others", () => {
	expect(read('["crane",1068]')).toEqual(["crane", "1068"]);
});

// The empty text fails to parse and ends in the `catch`; the others parse, but aren't lists of
// strings and numbers.
test.each(["", "null", "{}", '[{"id":1}]', "[null]"])("%s is no drag of the editor", (text) => {
	expect(read(text, assetsDragType)).toEqual([]);
});

test.each([
	["a file of the system", ["Files"], [expect.stringMatching(/assets browser first/)]],
	["a picture of a web page", ["text/uri-list", "text/html", "Files"], [expect.stringMatching(/Save it/)]],
	["the picture of an asset", ["text/uri-list", "text/html", "Files", assetsDragType], []],
	["marked text", ["text/plain"], []],
])("dropped where nothing can take it, %s is explained if it comes from elsewhere", (_, types, told) => {
	const info = vi.spyOn(toast, "info").mockReturnValue("");
	explainForeignDrop({ dataTransfer: { types } as never }); // all that is read
	// `flat` joins the arguments of all calls, so an empty list also proves that no toast was
	// shown.
	expect(info.mock.calls.flat()).toEqual(told);
	info.mockRestore();
});
