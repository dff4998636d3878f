import { lettersOn } from "@/core/format/colors";

/** The company's colours, as the portal's pages take them. */
interface Colors {
  primaryColor?: string;
  /** Colour of the title bar, unless that has one of its own. */
  secondaryColor?: string;
  titleBarBackgroundColor?: string;
  titleBarTextColor?: string;
}

const isColor = (text = ""): boolean => /^#[\da-f]{6}$/i.test(text);

export const portalColors = ({
  primaryColor = "",
  secondaryColor = "",
  titleBarBackgroundColor = "",
  titleBarTextColor = "",
}: Colors): Record<string, string> => {
  const bar = isColor(titleBarBackgroundColor) ? titleBarBackgroundColor : secondaryColor;
  return {
    ...(isColor(primaryColor) && { "--accent": primaryColor, "--on-accent": lettersOn(primaryColor) }),
    ...(isColor(bar) && {
      "--bar": bar,
      "--on-bar": isColor(titleBarTextColor) ? titleBarTextColor : lettersOn(bar),
    }),
  };
};
