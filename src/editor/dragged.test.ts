import { expect, test } from "vitest";
import { assetsDragType, graphNodeDragType, readDragged } from "./dragged.ts";

const read = (text: string, type = graphNodeDragType) => readDragged({ dataTransfer: { getData: () => text } as never }, type); // all that is read

test("a sprite among dragged rows, which is known by a number, doesn't cost the others", () => {
	expect(read('["crane",1068]')).toEqual(["crane", "1068"]);
});

test.each(["", "null", "{}", '[{"id":1}]', "[null]"])("%s is no drag of the editor", (text) => {
	expect(read(text, assetsDragType)).toEqual([]);
});
