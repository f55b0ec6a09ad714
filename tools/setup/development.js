// Imported before anything that reads these: `npm run dev` builds for a developer, beside the other builds.
process.env.NODE_ENV = 'development'
process.env.TESSARY_OUT ??= 'out/development'
