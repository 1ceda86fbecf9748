// What a coworker writes to show a result: a page that draws a table, the table, and a note about it.

export const SALES_TABLE = `month,region,sales
January,North,82
January,South,64
February,North,95
February,South,71
March,North,90
March,South,88
April,North,118
April,South,97
May,North,131
May,South,104
`;

export const SALES_NOTE = `# What stands out

Sales rose by **61 %** since January, with one small dip in the north in March.

- The south grew every month.
- April brought the biggest step: two new shops opened.

| Region | January | May |
|---|---:|---:|
| North | 82 | 131 |
| South | 64 | 104 |
`;

export const SALES_PAGE = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Sales in pictures</title>
<style>
  :root { color-scheme: light dark; font: 15px/1.5 system-ui, sans-serif; }
  body { max-width: 44rem; margin: 2rem auto; padding: 0 1.5rem; }
  h1 { font-size: 1.5rem; margin-bottom: 0; }
  .month { display: grid; grid-template-columns: 5.5rem 1fr 3rem; align-items: center; gap: .75rem; margin: .6rem 0; }
  .bar { height: 1.75rem; display: flex; border-radius: .4rem; overflow: hidden; }
  .North { background: #4f6ef7; }
  .South { background: #f2a65a; }
  .key { display: inline-block; width: .8rem; height: .8rem; border-radius: .2rem; margin: 0 .4rem 0 1rem; }
  output { font-variant-numeric: tabular-nums; text-align: right; }
</style>
<h1>Sales in pictures</h1>
<p>Thousands a month <i class="key North"></i>North <i class="key South"></i>South</p>
<main role="status">Loading…</main>
<script>
  const main = document.querySelector("main");
  const element = (tag, className, text = "") =>
    Object.assign(document.createElement(tag), { className, textContent: text });
  fetch("sales.csv", { signal: AbortSignal.timeout(10000) })
    .then((response) => (response.ok ? response.text() : Promise.reject(response.status)))
    .then((text) => {
      const rows = text.trim().split("\\n").slice(1).map((line) => line.split(","));
      const months = Map.groupBy(rows, ([month]) => month);
      main.replaceChildren(...[...months].map(([month, parts]) => {
        const bar = element("div", "bar");
        for (const [, region, sales] of parts) {
          const part = element("div", region);
          part.style.width = sales / 2.5 + "%";
          bar.append(part);
        }
        const total = parts.reduce((sum, [, , sales]) => sum + Number(sales), 0);
        const line = element("div", "month");
        line.append(element("span", "", month), bar, element("output", "", total));
        return line;
      }));
    })
    .catch(() => (main.textContent = "The table sales.csv could not be read."));
</script>
`;
