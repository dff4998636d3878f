/** The company's colours, as the portal's pages take them. */
interface Colors {
  primaryColor?: string;
  titleBarBackgroundColor?: string;
  titleBarTextColor?: string;
}

const isColor = (text = ""): boolean => /^#[\da-f]{6}$/i.test(text);

/** Letters that can be read on a colour. */
function lettersOn(color: string): string {
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16));
  return red * 0.299 + green * 0.587 + blue * 0.114 > 160 ? "#1b2631" : "#ffffff";
}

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
