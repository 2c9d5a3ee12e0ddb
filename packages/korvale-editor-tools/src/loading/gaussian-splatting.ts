// Imported by games for its effect: the formats of models and splats can be read while the game runs.
import "korvale-loaders";
