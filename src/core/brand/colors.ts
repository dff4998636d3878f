import { $style } from "@/core/kit/statusColors";

/** The three status colours that most screens need. */
export const { colorRed, colorGreen, colorBlue } = $style;
