// The page of a website with text and several scenes, for projects of all templates. See article.ts.

/** Shows a game. Returns how to end it. */
type Start = (canvas: HTMLCanvasElement) => () => void;

/** As saved games name what players carry. */
class Product {}

/** Two scenes join that of the template's own page, and a fourth comes and goes. Returns how to end them all. */
export function showArticle(first: HTMLCanvasElement, start: Start): () => void {
	const article = document.createElement("article");
	article.ariaLabel = Product.name;
	article.innerHTML = `
		<p style="height: 400px">Our products</p>
		<canvas width="240" height="120"></canvas>
		<p style="height: 400px">More of them</p>
		<canvas style="width: 200px; height: 100px"></canvas>
		<p><button>Next product</button></p>
	`;
	// The framework looks after what is around its canvas.
	document.body.append(article);
	const ends = [first, ...article.querySelectorAll("canvas")].map(start);

	let leave = () => {};
	const showNext = () => {
		leave();
		const canvas = document.createElement("canvas");
		article.append(canvas);
		const end = start(canvas);
		leave = () => {
			end();
			canvas.remove();
		};
	};
	article.querySelector("button")!.onclick = showNext;
	showNext();
	return () => {
		leave();
		for (const end of ends) {
			end();
		}
		article.remove();
	};
}
