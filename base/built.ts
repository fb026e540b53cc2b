import { fileURLToPath } from 'node:url';

// Sources lie in main/, the build in build/, both one level below the root: the same addresses serve both.

/** A file of the build, for example a program that runs as its own process. */
export const built = (name: string) => fileURLToPath(new URL(`../build/${name}`, import.meta.url));

/** A read-only file that ships with the application. */
export const resource = (name: string) => fileURLToPath(new URL(`../resources/${name}`, import.meta.url));
