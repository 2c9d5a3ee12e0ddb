"use client";

import { useEffect, useRef } from "react";

export default function Home() {
	const canvas = useRef<HTMLCanvasElement>(null);

	useEffect(() => {
		let isShown = true;
		let stop = () => {};
		// Only in the browser: pages are also drawn on the server.
		void import("../start-game").then(({ startGame }) => {
			if (isShown && canvas.current) {
				// The game begins with assets/example.scene, whichever scene is open in the editor. For another one, write its name here.
				stop = startGame(canvas.current, "example", process.env.SITE);
			}
		});
		return () => {
			isShown = false;
			stop();
		};
	}, []);

	return <canvas ref={canvas} />;
}
