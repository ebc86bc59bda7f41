import type { DataWriter } from '../../example-contract.ts'
import { snake, text } from '../../example-text.ts'
import { definition, indented } from './app.ts'

const SESSION = [
  'app/db.py',
  text(
    'import os',
    '',
    'from sqlalchemy import create_engine',
    'from sqlalchemy.orm import Session',
    '',
    'engine = create_engine(os.environ["DATABASE_URL"], isolation_level="AUTOCOMMIT")',
    'session = Session(engine)',
  ),
] as const

export const sqlalchemy: DataWriter = {
  name: 'SQLAlchemy',
  files(models) {
    const classes = models.flatMap(({ name, table, fields }) =>
      definition(
        [`class ${name}(Base):`],
        [
          `__tablename__ = "${table}"`,
          '',
          'id = Column(Integer, primary_key=True)',
          ...fields.map((field) => `${field} = Column(Text)`),
        ],
      ),
    )
    const head = [
      'from sqlalchemy import Column, Integer, Text',
      'from sqlalchemy.orm import declarative_base',
      '',
      'Base = declarative_base()',
    ]
    return new Map([SESSION, ['app/models.py', text(head, classes)]])
  },
  imports: (_file, models) => [
    'from sqlalchemy import insert, select, update',
    '',
    'from app.db import session',
    `from app.models import ${models.map(({ name }) => name).join(', ')}`,
  ],
  write: ({ name }, verb) =>
    verb === 'insert'
      ? `session.execute(insert(${name}).values(payload))`
      : `session.execute(update(${name}).where(${name}.id == payload["id"]).values(payload))`,
  read: ({ name }) => `session.scalars(select(${name})).all()`,
  edit({ name }, field) {
    const row = snake(name)
    return [`${row} = session.get(${name}, payload["id"])`, `${row}.${field} = "0"`, 'session.commit()']
  },
}

/** Creates tables with migrations, and uses SQL for the rest. */
export const alembic: DataWriter = {
  name: 'Alembic',
  files(models) {
    const tables = models.flatMap(({ table, fields }) => [
      'op.create_table(',
      ...indented([
        `"${table}",`,
        'sa.Column("id", sa.Integer, primary_key=True),',
        ...fields.map((field) => `sa.Column("${field}", sa.Text),`),
      ]),
      ')',
    ])
    const drops = models.map(({ table }) => `op.drop_table("${table}")`)
    const migration = text(
      'import sqlalchemy as sa',
      'from alembic import op',
      '',
      'revision = "0001"',
      'down_revision = None',
      definition(['def upgrade():'], tables),
      definition(['def downgrade():'], drops),
    )
    return new Map([SESSION, ['alembic/versions/0001_tables.py', migration]])
  },
  imports: () => ['from sqlalchemy import text', '', 'from app.db import session'],
  write({ table, fields }, verb) {
    const statement =
      verb === 'insert'
        ? `INSERT INTO ${table} (${fields.join(', ')}) VALUES (${fields.map((field) => `:${field}`).join(', ')})`
        : `UPDATE ${table} SET ${fields[0]} = :${fields[0]} WHERE id = :id`
    return `session.execute(text("${statement}"), payload)`
  },
  read: ({ table, fields }) => `session.execute(text("SELECT id, ${fields.join(', ')} FROM ${table}")).all()`,
}
