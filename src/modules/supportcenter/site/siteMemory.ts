/** Sites may forbid storage: then the conversation lasts as long as the page. */
const memory = new Map<string, string>();
export const keep = (name: string, value: string, area: () => Storage = () => localStorage) => {
  memory.set(name, value);
  try {
    area().setItem(name, value);
  } catch {
    // Held in memory.
  }
};
export const kept = (name: string, area: () => Storage = () => localStorage): string => {
  try {
    return area().getItem(name) ?? memory.get(name) ?? "";
  } catch {
    return memory.get(name) ?? "";
  }
};
/** For what ends with the visit. */
export const session = () => sessionStorage;

export const keepCall = (id: string) => keep("site-chat.call", id, session);
export const keptCall = () => kept("site-chat.call", session);
