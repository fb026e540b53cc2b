import { connect, type Port } from './connection.ts';
import { createCorvelaneApp, createLegalApp } from './page-objects.ts';

/** Given by the shell layer to this script alone, and only in a window's own page, not in its frames. */
declare function takeShellPort(): Port;

const port = takeShellPort();
const connection = connect(port);

const give = (name: string, value: unknown) => Object.defineProperty(window, name, { value, enumerable: true });

give('corvelaneApp', createCorvelaneApp(connection, port));
give('legalApp', createLegalApp(connection));
// Tells development tools that a fresh script was loaded.
if (port.constants['reloadMarkers'] === true) give('corvelaneReload', Object.freeze({ bridge: 'bridge-probe-v1' }));
