/** The few signs of the chat, drawn here: a whole icon font would weigh more than the chat itself. */
const paths = {
  chat: "M4 4h16a1 1 0 0 1 1 1v11a1 1 0 0 1-1 1H9l-5 4V5a1 1 0 0 1 0-1Z",
  close: "m6 6 12 12M18 6 6 18",
  send: "M4 12 20 4l-4 16-4-7-8-1Z",
  clip: "m8 12 6-6a3 3 0 0 1 4 4l-8 8a5 5 0 0 1-7-7l7-7",
  video: "M4 7h10v10H4zM14 11l6-3v8l-6-3",
  phone: "M5 4h4l2 5-2 1a11 11 0 0 0 5 5l1-2 5 2v4a1 1 0 0 1-1 1A16 16 0 0 1 4 5a1 1 0 0 1 1-1Z",
  mic: "M12 4a2 2 0 0 1 2 2v5a2 2 0 0 1-4 0V6a2 2 0 0 1 2-2ZM6 11a6 6 0 0 0 12 0M12 17v3",
  screen: "M4 5h16v11H4zM9 20h6",
} as const;

export type SiteIcon = keyof typeof paths;
export const iconPath = (name: SiteIcon): string => paths[name];
