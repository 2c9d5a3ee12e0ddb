/** A rectangle of the view, in fractions of its size or in pixels; as fractions, y = 0 is the bottom. */
export class Viewport {
	x = 0;
	y = 0;
	width = 1;
	height = 1;

	constructor(x: number, y: number, width: number, height: number) {
		this.x = x;
		this.y = y;
		this.width = width;
		this.height = height;
	}

	toPixels(renderWidth: number, renderHeight: number): Viewport {
		return new Viewport(this.x * renderWidth, this.y * renderHeight, this.width * renderWidth, this.height * renderHeight);
	}

	clone(): Viewport {
		return new Viewport(this.x, this.y, this.width, this.height);
	}
}
