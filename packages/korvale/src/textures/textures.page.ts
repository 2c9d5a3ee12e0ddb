/*
 * Runs inside a browser page and returns plain numbers for a test to compare. Decoding and storing
 * work on an engine that draws nothing, as they only need the browser's image functions; the sign
 * is really drawn and its pixels are read from the picture. Each function makes its own engine and
 * scenes, so they can be called in any order.
 */
import { openTestEngine } from "../draw/testEngine.page.ts";
import {
	type BaseTexture,
	DynamicTexture,
	FreeCamera,
	Layer,
	MeshBuilder,
	NullEngine,
	Scene,
	StandardMaterial,
	Texture,
	Vector3,
} from "../index.ts";

/** Red above blue, the blue half half transparent; the page's own encoders make the file. */
async function makeFile(type: string): Promise<ArrayBuffer> {
	const canvas = new OffscreenCanvas(8, 8);
	const context = canvas.getContext("2d")!;
	context.fillStyle = "rgb(255 0 0)";
	context.fillRect(0, 0, 8, 4);
	// JPEG has no transparency: the canvas would blend half transparent blue with black, and the
	// dark blue would no longer match the expected 255.
	context.fillStyle = type === "image/jpeg" ? "rgb(0 0 255)" : "rgb(0 0 255 / 50%)";
	context.fillRect(0, 4, 8, 4);
	// Full quality keeps the lossy formats near the painted colours; PNG ignores it.
	return (await canvas.convertToBlob({ type, quality: 1 })).arrayBuffer();
}

/** First pixel of the image data as the renderer gets it, and of the top row as a reader sees it. */
export async function decode(type: string, invertY: boolean): Promise<{ lowest: number[]; top: number[]; bottom: number[]; size: number }> {
	const scene = new Scene(new NullEngine());
	const buffer = await makeFile(type);
	// The callback names `loading`, which has a value only after the constructor has returned, so
	// this relies on `onLoad` being called later.
	const texture = await new Promise<Texture>((resolve, reject) => {
		const loading: Texture = new Texture(null, scene, {
			buffer,
			mimeType: type,
			invertY,
			onLoad: () => resolve(loading),
			onError: (message) => reject(new Error(message)),
		});
	});
	const data = texture.internalTexture!.data as { kind: "image"; bitmap: ImageBitmap };
	const canvas = new OffscreenCanvas(8, 8);
	const context = canvas.getContext("2d")!;
	// Drawn without any turning, so pixel (0, 0) is the first row of the bitmap as it is stored:
	// blue if the image was flipped, red if not. `readPixels` below has to undo that difference.
	context.drawImage(data.bitmap, 0, 0);
	const pixels = (await texture.readPixels()) as Uint8Array;
	return {
		lowest: [...context.getImageData(0, 0, 1, 1).data],
		top: [...pixels.subarray(0, 4)],
		bottom: [...pixels.subarray(-4)],
		size: texture.getSize().width,
	};
}

/** The first pixel of a dynamic texture after a material was stored, read again and copied, and how often it was encoded. */
export async function storePainted(): Promise<{ read: number[]; copied: number[]; painted: number[]; encoded: number[] }> {
	const encode = HTMLCanvasElement.prototype.toDataURL;
	let count = 0;
	// Counts the encodings of all canvases in the page. It has to be a `function`, because `this`
	// is the canvas that the real method needs.
	HTMLCanvasElement.prototype.toDataURL = function (...args) {
		count++;
		return encode.apply(this, args);
	};
	const scene = new Scene(new NullEngine());
	const paint = (texture: DynamicTexture, color: string) => {
		const context = texture.getContext()!;
		context.fillStyle = color;
		context.fillRect(0, 0, 16, 4);
		texture.update();
	};
	// Waits frame by frame, because a parsed or copied texture may still be decoding its image.
	// The width goes in front of the colour: 16, then red, green, blue and alpha.
	const readTexture = async (texture: BaseTexture | null) => {
		while (!texture!.isReady()) {
			await new Promise(requestAnimationFrame);
		}
		return [texture!.getSize().width, ...((await texture!.readPixels()) as Uint8Array).subarray(0, 4)];
	};

	const material = new StandardMaterial("painted", scene);
	const texture = new DynamicTexture("sign", scene, { width: 16, height: 4 });
	material.diffuseTexture = texture;
	paint(texture, "rgb(255 128 0)");
	// By way of text, so that the record holds nothing that a file couldn't hold.
	const record = JSON.parse(JSON.stringify(material.serialize()));
	// Nothing was painted in between, so this must reuse the encoded image: the count stays 1.
	material.serialize();
	const stored = StandardMaterial.Parse(record, scene) as StandardMaterial;
	const again = stored.diffuseTexture as DynamicTexture;
	const encoded = [count];
	const read = await readTexture(again);
	const copied = await readTexture(again.clone());
	stored.serialize();
	encoded.push(count);
	// The parsed texture must be paintable like the first one, and its stored image must not
	// outlive the change: the next record has to show blue.
	paint(again, "rgb(0 0 255)");
	const painted = await readTexture((StandardMaterial.Parse(stored.serialize(), scene) as StandardMaterial).diffuseTexture);
	encoded.push(count);
	HTMLCanvasElement.prototype.toDataURL = encode;
	return { read, copied, painted, encoded };
}

/** The topmost and the lowest pixel of a sign on a plane, on a layer, and on a copy from a file. */
export async function showSign(invertY: boolean): Promise<{ plane: number[][]; layer: number[][]; copy: number[][] }> {
	const { engine, read } = (await openTestEngine(false, 32, 32))!; // WebGL is offered everywhere
	// Draws a fresh sign in a scene of its own and returns two pixels of the picture. The scene is
	// disposed before the next one is made, as all share the engine.
	const show = async (fill: (scene: Scene, sign: DynamicTexture) => void) => {
		const scene = new Scene(engine);
		new FreeCamera("camera", new Vector3(0, 0, -10), scene);
		const sign = new DynamicTexture("sign", scene, { width: 4, height: 4 });
		const context = sign.getContext()!;
		// The upper half is red and the lower half blue. The colours meet in the middle, so the
		// result doesn't depend on how much of the sign is in view.
		for (const [row, color] of ["red", "red", "blue", "blue"].entries()) {
			context.fillStyle = color;
			context.fillRect(0, row, 4, 1);
		}
		sign.update(invertY);
		fill(scene, sign);
		await scene.whenReadyAsync();
		await read(scene);
		const pixels = await read(scene);
		scene.dispose();
		// One pixel near the upper edge and one near the lower, both in column 16 of a picture 32
		// pixels wide. Row 4 starts at (4 × 32 + 16) × 4 = 576, row 28 at 3648; alpha is left out.
		return [4, 28].map((row) => [...pixels.subarray((row * 32 + 16) * 4, (row * 32 + 16) * 4 + 3)]);
	};
	const showOnPlane = (scene: Scene, texture: BaseTexture) => {
		const material = new StandardMaterial("sign", scene);
		material.diffuseTexture = texture;
		// There is no light in the scene, and shading would change the colours that are compared.
		material.disableLighting = true;
		MeshBuilder.CreatePlane("sign", { size: 20 }, scene).material = material;
	};
	// The three are drawn one after the other, since each `await` ends before the next property is
	// worked out. The copy is made from the record alone, so the record must also carry which way
	// up the image is.
	const result = {
		plane: await show(showOnPlane),
		layer: await show((scene, texture) => Object.assign(new Layer("score", scene), { texture })),
		copy: await show((scene, texture) => showOnPlane(scene, DynamicTexture._FromRecord(texture.serialize(), scene)!)),
	};
	engine.dispose();
	return result;
}
