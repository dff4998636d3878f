/** Kinds of notes that users write on the timeline; all other entries are made by the system. */
export const noteTypes = [
  { value: "NOTE", text: "Anotação", icon: "ri-sticky-note-line" },
  { value: "CALL", text: "Ligação", icon: "ri-phone-line" },
  { value: "MEETING", text: "Reunião", icon: "ri-group-line" },
  { value: "EMAIL", text: "E-mail", icon: "ri-mail-line" },
];

export const isNoteType = (type = ""): boolean => noteTypes.some(({ value }) => value === type);
