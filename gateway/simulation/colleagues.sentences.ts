/*
 * Tries two calls as Nina: reading sales must work only while her state is "here", and removing
 * Bruna must be refused in every state.
 */
import { outcome } from "../core/testCompanies.ts";
import { colleague } from "./colleagues.ts";
import { sentence } from "./story.ts";

export const rightsOfNina = sentence(
  "A colleague can do what was prepared for her from her first hour, and nothing after her last",
  async (town, compare) => {
    const may = async (verb: string, path: string) => {
      const said = await outcome(town.call("Nina", verb, path));
      // A code in capitals with a colon counts as a refusal; any other answer is compared as it
      // stands.
      return /^[A-Z_]+:/.test(said) ? "may not" : said;
    };
    compare(
      "Nina reads sales",
      colleague(town).state === "here" ? "done" : "may not",
      await may("POST", "/pedidos/list"),
    );
    compare("Nina removes Bruna", "may not", await may("DELETE", "/users/bruna"));
  },
);
