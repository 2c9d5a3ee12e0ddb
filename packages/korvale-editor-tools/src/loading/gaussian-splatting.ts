// Imported by games for its effect: the formats of models and captures can be read while the game runs.
import "korvale-loaders";
