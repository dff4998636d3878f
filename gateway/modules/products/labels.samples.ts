/** Label models for a new company. */
import type { Sample } from "../../core/samples/samples.ts";
import { addLabelModels } from "./labelModels.ts";

const sample: Sample = (context) => addLabelModels(context);
export default sample;
