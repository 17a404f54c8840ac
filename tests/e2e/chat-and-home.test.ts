// Asks the assistant, watches it work and finds the result: from the message field through the host
// and the model server to Home, and again after a restart.

import { expect, test } from "vitest";
import { startModelServer, type ModelServer } from "../stand-ins/model-server.ts";
import { openApplication, say, startServer, useModel } from "./application.ts";
import { oneApplication } from "./one-application.ts";

/**
 * The later two tests use this application. The first opens its own, because it has to close it
 * and open it again.
 */
const shared = oneApplication();

const PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR4nGP4z8DwHwAFAAH/iZk9HQAAAABJRU5ErkJggg==",
  "base64",
);

/**
 * The address is known only when the model server runs, so the settings are made from the started
 * server.
 */
const modelSettings = ({ url }: ModelServer) => ({
  ACCOUNT_SERVER_MODEL_URL: url,
  ACCOUNT_SERVER_MODEL: "stand-in",
});

test("ask for a to-do, a note and a timer, see them on Home, and find the chat after a restart", async () => {
  // The first reply calls three tools and the second closes the run with text. The delay between
  // the pieces keeps the answer going for a while, and the image tag in it serves the check
  // further down.
  const model = await startModelServer({
    replies: [
      {
        when: "Plan the trip",
        reasoning: "Three things to make.",
        calls: [
          { name: "todo_add", arguments: { title: "Print the tickets" } },
          { name: "note_create", arguments: { title: "Packing for Lyon", body: "- charger" } },
          { name: "timer_start", arguments: { minutes: 25, label: "Pack the bag" } },
        ],
      },
      { text: "All **three** are ready. <img src=x onerror=alert(1)>", pieceDelayMs: 60 },
    ],
  });
  await using server = await startServer(modelSettings(model));
  // Both openings get the same settings, so the application finds the same server after the
  // restart.
  const environment = server.settings;
  const app = await openApplication({ environment });
  await app.signIn();
  const rail = app.page.getByRole("complementary", { name: "Assistant" });
  const composer = rail.getByRole("textbox", { name: "Message the assistant" });

  await composer.fill("Plan the trip");
  await composer.press("Enter");
  // The Stop button shows that the run has begun, and the return of the Send button shows that it
  // is over.
  await rail.getByRole("button", { name: "Stop" }).waitFor();
  // The reply has asterisks around one word. This text is found only if they were turned into
  // formatting.
  await rail.getByText("All three").waitFor();
  await rail.getByRole("button", { name: "Send" }).waitFor();

  const home = app.page.getByRole("main", { name: "Home" });
  for (const made of ["Print the tickets", "Packing for Lyon", "Pack the bag"]) {
    await home.getByText(made).first().waitFor();
  }
  // The tag in the reply must appear as text and not become an element. A count of zero means
  // something only because the answer was awaited before.
  expect(await rail.locator("img").count()).toBe(0);
  await rail.getByRole("button", { name: "Thinking" }).click();
  await rail.getByRole("button", { name: "Tool todo_add" }).click();
  await rail.getByText('→ {"title":"Print the tickets"}').waitFor();
  await app.screenshot("home-after-a-run");
  await app.close();

  // The second opening uses the profile of the first, which was closed before. There is no sign-in
  // here, so the session must have been kept in the meantime.
  await using again = await openApplication({ profile: app.profile, environment });
  await again.page.getByRole("button", { name: "Chat", exact: true }).click();
  const chat = again.page.getByRole("main", { name: "Chat" });
  await chat.getByRole("button", { name: "Plan the trip" }).click();
  await chat.getByText("All three").waitFor();
  await again.screenshot("chat-after-a-restart");
  await model.close();
});

test("stop a run, go on with it, and send a picture", async () => {
  // The story is long and comes slowly, which leaves time to press Stop in the middle of it.
  const model = await startModelServer({
    replies: [
      { when: "Tell me a story", text: "Once upon " + "a ".repeat(200), pieceDelayMs: 50 },
      { when: "Go on exactly", text: "time." },
      { when: "What is this?", text: "A very small picture." },
    ],
  });
  // This application is already running, so it is pointed to the model of this test instead of
  // being started with it.
  const { app } = shared;
  await useModel(app, model);
  await app.page.getByRole("button", { name: "Chat", exact: true }).click();
  const chat = app.page.getByRole("main", { name: "Chat" });
  const composer = chat.getByRole("textbox", { name: "Message the assistant" });

  await composer.fill("Tell me a story");
  await composer.press("Enter");
  await chat.getByText("Once upon a").waitFor();
  await chat.getByRole("button", { name: "Stop" }).click();
  await chat.getByText("You stopped this answer.").waitFor();
  // After the reload, the half answer can't come from the memory of the page, so it must have been
  // stored.
  await app.page.reload();
  await app.page.getByRole("button", { name: "Chat", exact: true }).click();
  await chat.getByRole("button", { name: "Tell me a story" }).click();
  await chat.getByText("Once upon a").waitFor();
  await app.screenshot("chat-stopped");
  await chat.getByRole("button", { name: "Retry" }).click();
  await chat.getByText("time.", { exact: true }).waitFor();

  const picker = chat.locator("input[type=file]");
  await picker.setInputFiles({ name: "dot.png", mimeType: "image/png", buffer: PICTURE });
  await chat.getByAltText("dot.png").waitFor();
  await composer.fill("What is this?");
  await chat.getByRole("button", { name: "Send" }).click();
  await chat.getByText("A very small picture.").waitFor();
  await chat.getByAltText("dot.png").waitFor();
  // The model must receive the picture's bytes unchanged, so their base64 text is looked for in
  // the last request.
  expect(JSON.stringify(model.requests.at(-1))).toContain(PICTURE.toString("base64"));

  // The end stays visible, even if the page is laid out between two parts of the answer.
  const log = chat.getByRole("log");
  // Reading `scrollHeight` makes the browser lay out the page, here once per frame. The loop ends
  // by itself when the box leaves the page.
  await log.evaluate((box) => {
    const layOut = () => box.isConnected && box.scrollHeight && requestAnimationFrame(layOut);
    layOut();
  });
  const paragraphs = Array.from({ length: 60 }, (_, index) => `${index} ${"word ".repeat(30)}`);
  // The second answer starts in a log that is already long and scrolled down, which the first one
  // doesn't cover.
  for (const last of ["First end", "Second end"]) {
    model.reply({ text: [...paragraphs, last].join("\n\n") });
    await composer.fill("Go on");
    await composer.press("Enter");
    await chat.getByText(last).waitFor();
    await chat.getByRole("button", { name: "Send" }).waitFor();
    // This is the distance from the visible bottom to the end of the log, 0 when fully scrolled.
    // Less than 2 is accepted, because `scrollTop` can be a fraction while the two heights are
    // rounded.
    const belowSight = () =>
      log.evaluate((box) => box.scrollHeight - box.scrollTop - box.clientHeight);
    await expect.poll(belowSight).toBeLessThan(2);
  }

  // This time the chat is beside another screen, and the answer comes faster than the page can
  // draw.
  await app.page.getByRole("button", { name: "Home", exact: true }).click();
  const rail = app.page.getByRole("complementary", { name: "Assistant" });
  const thought = "Perhaps this is so, and perhaps it is not.\n";
  // A line has 43 characters, so 20,000 of them make 860,000, far more than arrives before the run
  // is stopped.
  model.reply({ reasoning: thought.repeat(20_000), pieceDelayMs: 1 });
  await rail.getByRole("textbox", { name: "Message the assistant" }).fill("Think hard");
  await rail.getByRole("button", { name: "Send" }).click();
  // 400 lines must be on the screen while more are still arriving, and Stop must still react after
  // that.
  await rail.getByText(/^(Perhaps this is so, and perhaps it is not\.\s*){400}/).waitFor();
  await rail.getByRole("button", { name: "Stop" }).click();
  await rail.getByText("You stopped this answer.").last().waitFor();
  await model.close();
});

test("see what changes in a letter before it is rewritten", async () => {
  const letter = "Sir,\n\nthe roof leaks.\n\nAda";
  // Two of the three paragraphs change: "Dear Tom," replaces "Sir," and "still" is added before
  // "leaks". The signature stays as it is.
  const body = letter.replace("Sir", "Dear Tom").replace("leaks", "still leaks");
  const rewrite = [{ name: "note_update", arguments: { title: "Letter", body } }];
  const model = await startModelServer({ replies: [{ when: "friendlier", calls: rewrite }] });
  const { app } = shared;
  const { page } = app;
  await useModel(app, model);
  await page.evaluate(
    (body) => assistant.docsCreate({ type: "note", title: "Letter", body }),
    letter,
  );
  await say(app, "Make my letter friendlier");
  const question = page.getByRole("dialog", { name: "Let the assistant do this?" });
  await question.getByText("Change “Letter”").waitFor();
  await app.screenshot("question-before-and-after");
  // Each changed paragraph appears as a pair, before and after. The signature is missing because
  // it doesn't change.
  const texts = await question.getByRole("definition").allTextContents();
  expect(texts).toEqual(["Sir,", "Dear Tom,", "the roof leaks.", "the roof still leaks."]);
  // Marks go down to single words: in the second paragraph only "still" is marked. The texts are
  // trimmed, since a mark may include the space beside the word.
  const marked = await question.locator("del, ins").allTextContents();
  expect(marked.map((text) => text.trim())).toEqual(["Sir,", "Dear Tom,", "still"]);
  await question.getByRole("button", { name: "Allow" }).click();
  // The note is read from the store, and polled, because the tool runs only after the click on
  // Allow.
  const bodyNow = () =>
    page.evaluate(async () => (await assistant.docsList({ title: "Letter" }))[0]!.body);
  await expect.poll(bodyNow).toBe(body);
  await model.close();
});
