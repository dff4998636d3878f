const token = JSON.parse(sessionStorage.getItem("infoLogin")).token;
const tenant = JSON.parse(sessionStorage.getItem("currentOrg")).id;
const headers = { "content-type": "application/json", Token: token, "Grpc-Metadata-tenant": tenant };
const search = document.getElementById("search");
const rows = document.getElementById("rows");
const form = document.getElementById("form");

async function list() {
  const body = JSON.stringify({ filter: { main: search.value, limit: search.value.length > 1 ? 150 : 50 } });
  const answer = await fetch("/api/tags/list", { method: "POST", headers, body });
  const { tagList } = await answer.json();
  rows.replaceChildren(
    ...tagList.map((tag) => {
      const row = document.createElement("tr");
      row.dataset.id = tag.id;
      for (const text of [tag.name, tag.type, tag.default, tag.inactive]) row.insertCell().textContent = text;
      return row;
    }),
  );
}

async function open(id) {
  const answer = await fetch("/api/tags/" + id, { headers });
  const { tag } = await answer.json();
  form.replaceChildren(
    ...["name", "type", "color", "default", "inactive"].map((member) => {
      const input = document.createElement("input");
      input.name = member;
      input.value = tag[member];
      return input;
    }),
  );
  form.hidden = false;
  rows.hidden = true;
}

search.addEventListener("keydown", (event) => event.key === "Enter" && list());
rows.addEventListener("dblclick", (event) => open(event.target.closest("tr").dataset.id));
list();
