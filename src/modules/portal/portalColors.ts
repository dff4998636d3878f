import { lettersOn } from "@/core/format/colors";

/** The company's colours, as the portal's pages take them. */
interface Colors {
  primaryColor?: string;
  titleBarBackgroundColor?: string;
  titleBarTextColor?: string;
}

const isColor = (text = ""): boolean => /^#[\da-f]{6}$/i.test(text);

export const portalColors = ({
  primaryColor = "",
  titleBarBackgroundColor = "",
  titleBarTextColor = "",
}: Colors): Record<string, string> => ({
  ...(isColor(primaryColor) && { "--accent": primaryColor, "--on-accent": lettersOn(primaryColor) }),
  ...(isColor(titleBarBackgroundColor) && {
    "--bar": titleBarBackgroundColor,
    "--on-bar": isColor(titleBarTextColor) ? titleBarTextColor : lettersOn(titleBarBackgroundColor),
  }),
});
