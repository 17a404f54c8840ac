/*
 * Tests which hosts count as local, then reads pages from a real HTTP server on this machine. For
 * each reading test, `serve` starts a server with that test's answer and returns a function that
 * fetches a path and gives the status and text as one string. A custom lookup leads names to the
 * server without DNS, and `asked` notes the host of each request, so a test can prove that nothing
 * was sent.
 */
import { createServer, type RequestListener, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { gzipSync } from "node:zlib";
import { afterEach, describe, expect, test } from "vitest";
import { createPublicFetch, isLocalHostname } from "./public-fetch.ts";

describe("local and private hosts", () => {
  const hosts = {
    refused: `localhost localhost. a.localhost printer.local 0.0.0.0 10.1.2.3 127.9.9.9 169.254.1.1
      172.16.0.1 172.31.0.1 192.168.0.1 100.64.0.1 [::1] [::] [fc00::1] [fdff::1] [fe80::1] [febf::1]
      [::ffff:127.0.0.1] [::7f00:1] [::ffff:0:10.0.0.1]
      [64:ff9b::192.168.0.1] [2002:a00:1::] [2001::f5ff:fffe] 0x7f.1 2130706433`,
    allowed:
      "a.test local.test 172.32.0.1 100.128.0.1 8.8.8.8 [2001:db8::1] [::ffff:8.8.8.8] [64:ff9b::8.8.8.8] [2002:808:808::] [fec0::1]",
  };
  for (const [verdict, list] of Object.entries(hosts)) {
    for (const host of list.split(/\s+/)) {
      test(`${host} is ${verdict}`, () => {
        // Addresses always arrive in the form in which the URL parser writes them.
        const { hostname } = new URL(`http://${host}/`);
        expect(isLocalHostname(hostname)).toBe(verdict === "refused");
      });
    }
  }
});

describe("reading a page", () => {
  let server: Server;
  afterEach(() => new Promise((resolve) => server.close(resolve)));

  // All names lead to this machine, and "trap.test" has a private address as well.
  let asked: string[];
  const serve = async (answer: RequestListener) => {
    asked = [];
    server = createServer((request, response) => {
      asked.push(request.headers.host ?? "");
      answer(request, response);
    });
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    const { port } = server.address() as AddressInfo;
    const fetchPage = createPublicFetch({
      maxBytes: 1000,
      lookup: ((name: string, _options: object, done: (...answer: unknown[]) => void) =>
        done(null, [
          { address: "127.0.0.1", family: 4 },
          ...(name === "trap.test" ? [{ address: "127.0.0.2", family: 4 }] : []),
        ])) as never,
      isRefused: (address) => address === "127.0.0.2",
    });
    return async (path: string) => {
      // The system picks a free port, so it is known only once the server listens.
      const url = path.replace("PORT", String(port));
      const response = await fetchPage(url, { headers: {}, signal: AbortSignal.timeout(2000) });
      return `${response.status} ${await response.text()}`;
    };
  };

  test("follows redirects and unpacks", async () => {
    const read = await serve(({ url }, response) => {
      if (url === "/") response.writeHead(302, { location: "/next" }).end();
      else response.writeHead(200, { "content-encoding": "gzip" }).end(gzipSync("hello"));
    });
    expect(await read("http://a.test:PORT/")).toBe("200 hello");
  });

  test("sends nothing to a name that leads to a private address", async () => {
    const read = await serve((_request, response) => response.end("secret"));
    // One refused address is enough, although the first one in the list would be accepted.
    await expect(read("http://trap.test:PORT/")).rejects.toThrow("local or private");
    await expect(read("http://127.0.0.1:PORT/")).rejects.toThrow("local or private");
    expect(asked).toEqual([]);
  });

  for (const target of ["http://trap.test:PORT/", "http://127.0.0.1:PORT/", "file:///etc/passwd"]) {
    test(`does not follow a redirect to ${target}`, async () => {
      const read = await serve(({ headers }, response) => {
        // The answer is written before the port is known, so it takes the port from the request's
        // Host header.
        const location = target.replace("PORT", headers.host?.split(":")[1] ?? "");
        response.writeHead(301, { location }).end();
      });
      await expect(read("http://a.test:PORT/")).rejects.toThrow(
        /local or private|not a web address/,
      );
      // Only the redirect itself was requested.
      expect(asked).toHaveLength(1);
    });
  }

  test("gives up on a page that is too long, also one that only unpacks to that", async () => {
    const read = await serve((_request, response) =>
      response.writeHead(200, { "content-encoding": "gzip" }).end(gzipSync("x".repeat(5000))),
    );
    // The packed answer is far below the limit of 1000 bytes. The limit counts unpacked bytes, so
    // the error comes while the body is read.
    await expect(read("http://a.test:PORT/")).rejects.toThrow("too long");
  });

  test("survives a broken page that nobody reads", async () => {
    const read = await serve(({ url }, response) => {
      if (url === "/next") return response.end("found");
      response.writeHead(302, { location: "/next", "content-encoding": "gzip" });
      response.end("not packed at all");
    });
    const uncaught: unknown[] = [];
    // A failure in an abandoned body wouldn't reject the read, so it has to be caught here.
    const listener = (error: unknown) => void uncaught.push(error);
    process.on("uncaughtException", listener);
    // By the time of the last request, the first one has failed.
    for (let time = 0; time < 20; time++) {
      expect(await read("http://a.test:PORT/")).toBe("200 found");
    }
    process.off("uncaughtException", listener);
    expect(uncaught).toEqual([]);
  });

  test("fails at once when a server changes the protocol", async () => {
    const read = await serve(() => {});
    // Writes the raw answer as soon as the connection opens, since the request handler never
    // answers.
    server.on("connection", (socket) =>
      socket.end("HTTP/1.1 101 Switching Protocols\r\nconnection: upgrade\r\nupgrade: x\r\n\r\n"),
    );
    await expect(read("http://a.test:PORT/")).rejects.toThrow("without an answer");
  });

  test("fails on a page cut off in the middle, and on redirects without end", async () => {
    const read = await serve(({ url }, response) => {
      if (url === "/loop") return response.writeHead(302, { location: "/loop" }).end();
      response.writeHead(200, { "content-length": "100" });
      // Four of the promised 100 bytes arrive, so the status is fine and reading the text fails.
      response.write("half", () => response.destroy());
    });
    await expect(read("http://a.test:PORT/")).rejects.toThrow();
    await expect(read("http://a.test:PORT/loop")).rejects.toThrow("too many redirects");
  });
});
