/** A note with every kind of block that there is. */
export const sampleNote = `# Weekend in the hills

Two nights at the hut, **five of us**, one car. Trains leave at *9:42*; ask [[Ines Moreau|Ines]] about the keys, and see <https://example.com/huts>.

## To pack

- [x] Sleeping bags
- [ ] Stove and \`two\` gas canisters
  - [ ] Matches
- [ ] ~~Tent~~ not this time

1. Meet at the station
2. Buy bread
3. Walk up before dark

> [!warning] Weather
> Snow above 1800 m is likely on Sunday.

> The best view of a mountain is from the next one.

| Hut | Beds | Price |
| :-- | :-: | --: |
| Lower | 12 | 18 € |
| Upper | 6 | 24 € |

\`\`\`js
const walk = (hours) => hours * 400; // metres up
console.log(walk(3));
\`\`\`

The slope is $\\tan \\alpha = h / d$, and so

$$
h = d \\cdot \\tan \\alpha
$$

\`\`\`mermaid
flowchart LR
  Station --> Village --> Hut
\`\`\`

---

Water boils earlier up there.[^1]

<svg width="120" height="40" viewBox="0 0 120 40"><path d="M0 40 L40 8 L60 24 L90 2 L120 40 Z" fill="#7aa"/></svg>

[^1]: About one degree for every 300 m.
`;
