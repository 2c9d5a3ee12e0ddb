import {
	type AbstractMesh,
	type BaseTexture,
	Color3,
	CustomMaterial,
	type CustomShader,
	RegisterClass,
	RenderTargetTexture,
	type ShaderContext,
	type ShaderNode,
	Vector2,
} from "korvale";

/** Slope of the ripples at a position: they run with the wind. */
function slopeAt(context: ShaderContext): ShaderNode {
	const { vec2, mix } = context.tsl;
	const at = context.uv.div(context.value("waveLength").max(0.0001)).toVar();
	const wind = context.value("wind").toVar();
	const read = (coordinates: ShaderNode) => context.sampleTexture("bumpTexture", coordinates).xy.sub(0.502).mul(2);
	const first = read(at.add(wind));
	// A second texture lookup across the first one hides that both repeat.
	const second = read(at.mul(1.37).add(vec2(wind.y.negate(), wind.x).mul(0.7)));
	return first
		.add(second.mul(context.value("isDoubled")))
		.mul(mix(1, 0.7, context.value("isDoubled")))
		.mul(context.value("bumpHeight"))
		.toVar();
}

/** How far along its wave the water is at a position. */
function phaseAt(context: ShaderContext, position: ShaderNode): ShaderNode {
	const waves = context.value("waves");
	return context.tsl.dot(position.xz, context.value("heading")).mul(waves.y).add(waves.z);
}

/** The normal of the surface with its ripples and waves. */
function normalAt(context: ShaderContext, ripples: ShaderNode): ShaderNode {
	const { vec3, float } = context.tsl;
	const [waves, heading] = [context.value("waves"), context.value("heading")];
	const rise = phaseAt(context, context.position).cos().mul(waves.x).mul(waves.y);
	const rippled = context.tiltNormal(ripples).toVar();
	return rippled.sub(vec3(heading.x, float(0), heading.y).mul(rise).mul(rippled.y)).normalize();
}

/** What is seen of the sky, and deep in the water. */
const skyColor = [0.35, 0.5, 0.65] as const;

const customShader: CustomShader = {
	values: {
		waterColor: "color",
		waterColor2: "color",
		diffuseColor: "color",
		colorBlendFactor: "number",
		colorBlendFactor2: "number",
		bumpHeight: "number",
		waveLength: "number",
		wind: "vector2",
		heading: "vector2",
		waves: "vector3",
		isDoubled: "number",
		isSeparate: "number",
		bendsMirror: "number",
	},
	textures: { bumpTexture: "normalMap", mirror: "numbers" },
	color(context) {
		const { vec3, vec4, mix } = context.tsl;
		const deep = context.value("diffuseColor").mul(vec3(...skyColor));
		return vec4(mix(deep, context.value("waterColor"), context.value("colorBlendFactor")), 1);
	},
	normal: (context) => normalAt(context, slopeAt(context)),
	position(context) {
		const position = context.position.toVar();
		const height = phaseAt(context, position).sin().mul(context.value("waves").x);
		return position.add(context.tsl.vec3(0, height, 0));
	},
	output(light, context) {
		const { mix, vec3, dot } = context.tsl;
		const ripples = slopeAt(context);
		const normal = normalAt(context, ripples.mul(context.value("bendsMirror")));
		// Fresnel: the flatter one looks at water, the more it mirrors.
		const mirrored = dot(normal, context.viewDirection).clamp(0, 1).oneMinus().pow(3).mul(0.9).add(0.05);
		const own = mix(context.value("waterColor"), context.value("waterColor2"), context.value("isSeparate"));
		const tint = mix(context.value("colorBlendFactor"), context.value("colorBlendFactor2"), context.value("isSeparate"));
		const meshes = context.sampleMirror(ripples.mul(0.05));
		const seen = mix(vec3(...skyColor), meshes.rgb, meshes.a);
		return mix(light, mix(seen, own, tint), mirrored);
	},
};

/** Off the enumerable fields: it is no texture of the user's. */
const reflection = Symbol("reflection");

interface Mirrored {
	/** As the file has it. */
	name: string;
	/** Null while the scene has none of that name. */
	mesh: AbstractMesh | null;
	/** What the mesh was called when it was found. */
	called?: string;
}

interface Reflection {
	texture: RenderTargetTexture | null;
	/** In the order of the file. */
	mirrored: Mirrored[];
	/** State of the scene in which they were looked for. */
	searched: number;
}

/** Water with ripples and waves that run with the wind. */
export class WaterMaterial extends CustomMaterial {
	static override serializedFields = {
		bumpTexture: "texture",
		bumpHeight: "value",
		waterColor: "color3",
		waterColor2: "color3",
		colorBlendFactor: "value",
		colorBlendFactor2: "value",
		diffuseColor: "color3",
		specularColor: "color3",
		waveLength: "value",
		waveHeight: "value",
		waveCount: "value",
		waveSpeed: "value",
		windForce: "value",
		windDirection: "vector2",
		bumpSuperimpose: "value",
		fresnelSeparate: "value",
		bumpAffectsReflection: "value",
		disableLighting: "value",
		mirroredMeshes: "value",
	} as const;

	/** How files name what water mirrors. Replaceable, for scenes that show others within them. */
	static readonly meshNames = {
		get: (_water: WaterMaterial, mesh: AbstractMesh): string => mesh.id,
		find: (water: WaterMaterial, name: string): AbstractMesh | null => water.getScene().getMeshById(name),
	};

	/** Of the ripples. */
	bumpTexture: BaseTexture | null = null;
	bumpHeight = 0.4;
	waterColor = new Color3(0.1, 0.1, 0.6);
	/** Of what is mirrored, with `fresnelSeparate`. */
	waterColor2 = new Color3(0.1, 0.1, 0.6);
	colorBlendFactor = 0.2;
	colorBlendFactor2 = 0.2;
	diffuseColor = new Color3(1, 1, 1);
	specularColor = new Color3(1, 1, 1);
	/** Size of the ripples, as a share of the surface. */
	waveLength = 0.1;
	waveHeight = 0.4;
	/** Waves on a hundred units. */
	waveCount = 20;
	waveSpeed = 1;
	windForce = 6;
	windDirection = new Vector2(0, 1);
	bumpSuperimpose = false;
	fresnelSeparate = false;
	bumpAffectsReflection = false;
	disableLighting = false;

	[reflection]: Reflection = { texture: null, mirrored: [], searched: -1 };

	override getClassName(): string {
		return "WaterMaterial";
	}

	/** Its list holds the meshes that the water mirrors. Without any it isn't there. */
	get reflectionTexture(): RenderTargetTexture | null {
		const { mirrored, searched } = this[reflection];
		const { end } = this.getScene()._treeChanges;
		if (searched !== end) {
			this[reflection].searched = end;
			// Materials are read before the meshes.
			for (const one of mirrored.filter(({ mesh }) => !mesh)) {
				const mesh = WaterMaterial.meshNames.find(this, one.name);
				if (mesh && !this._getList().includes(mesh)) {
					Object.assign(one, { mesh, called: WaterMaterial.meshNames.get(this, mesh) });
					this._getList().push(mesh);
				}
			}
		}
		return this[reflection].texture;
	}

	private _getList(): AbstractMesh[] {
		this[reflection].texture ??= new RenderTargetTexture(`${this.name} reflection`, 512, this.getScene(), false);
		return this[reflection].texture.renderList!; // nobody takes it away
	}

	override get mirror(): RenderTargetTexture | null {
		return this.reflectionTexture;
	}

	addToRenderList(mesh: AbstractMesh): void {
		const list = this._getList();
		if (!list.includes(mesh)) {
			list.push(mesh);
			const name = WaterMaterial.meshNames.get(this, mesh);
			this[reflection].mirrored.push({ name, mesh, called: name });
		}
	}

	removeFromRenderList(mesh: AbstractMesh): void {
		const list = this.reflectionTexture?.renderList;
		const index = list?.indexOf(mesh) ?? -1;
		if (index >= 0) {
			list!.splice(index, 1);
			this[reflection].mirrored = this[reflection].mirrored.filter((one) => one.mesh !== mesh);
		}
	}

	/** For files. */
	get mirroredMeshes(): string[] | undefined {
		const list = this.reflectionTexture?.renderList ?? [];
		const { mirrored } = this[reflection];
		const known = new Set(mirrored.map(({ mesh }) => mesh));
		const names = mirrored
			.filter(({ mesh }) => !mesh || list.includes(mesh))
			.map(({ name, mesh, called }) => {
				const now = mesh && WaterMaterial.meshNames.get(this, mesh);
				return now && now !== called ? now : name;
			});
		// Games also write into the list itself.
		const all = [...names, ...list.filter((mesh) => !known.has(mesh)).map((mesh) => WaterMaterial.meshNames.get(this, mesh))];
		return all.length > 0 ? all : undefined;
	}

	set mirroredMeshes(names: string[] | undefined) {
		this[reflection] = { texture: null, mirrored: (names ?? []).map((name) => ({ name, mesh: null })), searched: -1 };
	}

	override get customShader(): CustomShader {
		return customShader;
	}

	override get isLit(): boolean {
		return !this.disableLighting;
	}

	override get highlights(): Color3 {
		return this.specularColor;
	}

	/** How far the ripples have run. */
	get wind(): Vector2 {
		const { x, y } = this.windDirection;
		const distance = this.time * this.windForce * 0.02;
		return new Vector2((x * distance) % 1000, (y * distance) % 1000);
	}

	get heading(): Vector2 {
		return this.windDirection;
	}

	/** Height, how close they stand, and how far they have run. */
	get waves(): [number, number, number] {
		return [this.waveHeight, (this.waveCount * 2 * Math.PI) / 100, -this.time * this.waveSpeed];
	}

	get isDoubled(): number {
		return this.bumpSuperimpose ? 1 : 0;
	}

	get isSeparate(): number {
		return this.fresnelSeparate ? 1 : 0;
	}

	get bendsMirror(): number {
		return this.bumpAffectsReflection ? 1 : 0;
	}
}

RegisterClass("KORVALE.WaterMaterial", WaterMaterial);
