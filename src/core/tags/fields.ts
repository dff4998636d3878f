/*
 * Describes a tag's fields, with captions and the choices for its type, for TagService and its
 * grid columns.
 */
import type { TagJson } from "#schema/tag/tag_pb.js";
import { type Fields, OF } from "../fields/fields.ts";
import { tagTypes } from "./tagTypes.ts";

export const tagFields = {
  [OF]: "tag.Tag",
  name: { caption: "Nome" },
  type: { caption: "Tipo", options: tagTypes },
  color: { caption: "Cor" },
  inactive: { caption: "Inativa", type: "boolean" },
} satisfies Fields<TagJson>;
